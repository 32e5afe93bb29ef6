/**
 * Keeps workflows, filters and the like working when a tag, stage, status, pipeline or field ("thing") is renamed, merged or
 * deleted. Their texts name these things by name or id. Each area declares which columns do, and what happens to a row when
 * its thing is deleted:
 *
 *   workflows: {
 *     …
 *     names: {
 *       columns: { steps: namesInWorkflows },
 *       without: { warning: ({ name }) => `The workflow “${name}” pauses.`, stop: pause, resume },
 *     },
 *   }
 *
 * When you rename, merge, delete or restore such a thing, call the function for it below.
 */
import { z } from "zod";
import { type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { jsonOf } from "../store/values.ts";
import { mentionsOf, type Next, type TablesOf, type Thing } from "./mentions.ts";

export type { Mention, Names, Thing } from "./mentions.ts";

/** Changes the name of a thing in all texts. Call it before the thing itself is renamed. */
export function renameUses(tx: Tx, table: string, id: string, name: string): void {
  const thing = thingOf(tx, table, id);
  if (thing && thing.name !== name) rewrite(tx, thing, { asked: { ...thing, name } });
}

/** Like `renameUses`, for a choice of a custom field. */
export function renameChoiceUses(
  tx: Tx,
  field: { id: string; entity_type: string; field_key: string },
  from: string,
  to: string,
): void {
  const { id, entity_type: entity, field_key } = field;
  const choice = { table: "choices", id, name: from, entity, field: field_key };
  rewrite(tx, choice, { asked: { ...choice, name: to } });
}

/** Makes all texts name another thing, with which this one is merged. Call it before this one is deleted. */
export function replaceUses(tx: Tx, table: string, id: string, into: string): void {
  const [thing, next] = [thingOf(tx, table, id), thingOf(tx, table, into)];
  if (thing && next) rewrite(tx, thing, { asked: next });
}

/**
 * Call it before a thing is deleted. Steps continue with the thing `next`, if there is one. Conditions that depend on the
 * deleted thing stop their workflow or view, which then shows the reason.
 */
export function stopUses(tx: Tx, table: string, id: string, next?: string | null): void {
  const thing = thingOf(tx, table, id);
  if (!thing) return;
  const lost = asMissing(thing);
  for (const { of, row, without } of usesThatNeed(tx, thing, next)) {
    const id = row.id as string;
    const missing = readMissing(row.missing as string | null);
    without.stop?.(tx, id, missing.length > 0);
    if (missing.some((thing) => isSame(thing, lost))) continue;
    update(tx, of, id, { missing: JSON.stringify([...missing, lost]) });
  }
  const instead = next && thingOf(tx, table, next);
  if (instead) rewrite(tx, thing, { needed: instead });
}

/** Call it after a thing was restored. Starts the rows again that depend on it, except those that still miss another thing. */
export function resumeUses(tx: Tx, table: string, id: string): void {
  const thing = thingOf(tx, table, id);
  if (!thing) return;
  const found = asMissing(thing);
  for (const [of, { names }] of Object.entries(tx.tables)) {
    if (!names?.without) continue;
    const stopped = tx.all<{ id: string; missing: string }>(
      `SELECT id, missing FROM ${of} WHERE missing IS NOT NULL AND deleted_at IS NULL`,
    );
    for (const row of stopped) {
      const missing = readMissing(row.missing);
      const others = missing.filter((thing) => !isSame(thing, found));
      if (others.length === missing.length) continue;
      const isWhole = others.length === 0;
      update(tx, of, row.id, { missing: isWhole ? null : JSON.stringify(others) });
      if (isWhole) names.without.resume?.(tx, row.id);
    }
  }
}

/** True if a filter, a step or the like names the thing. */
export function isMentioned(db: Db & TablesOf, table: string, id: string): boolean {
  const thing = thingOf(db, table, id);
  return thing !== undefined && mentionsOf(db, thing, {}).length > 0;
}

/** Returns sentences about the workflows and the like that stop when the thing is deleted. */
export function usesThatStop(
  tx: Db & TablesOf,
  table: string,
  id: string,
  next?: string,
): string[] {
  const thing = thingOf(tx, table, id);
  if (!thing) return [];
  return usesThatNeed(tx, thing, next).flatMap(({ row, without }) => without.warning(row) ?? []);
}

/** A deleted thing that a row depends on, with the name that people see. */
const missingThing = z.object({ table: z.string(), name: z.string() });
type MissingThing = z.output<typeof missingThing>;

/** Checks the column `missing`. */
export const listOfMissing = jsonOf(z.array(missingThing), "a list of what is missing");

const readMissing = (json: string | null): MissingThing[] => JSON.parse(json ?? "[]");

const asMissing = ({ table, name, label = name }: Thing): MissingThing => ({ table, name: label });

const isSame = (one: MissingThing, other: MissingThing): boolean =>
  one.table === other.table && one.name === other.name;

export interface Stopped {
  problem?: string | null;
  missing: string | null;
}

/** Returns sentences that explain why a row is stopped: its own problem, and each deleted thing that it depends on. */
export function problemOf({ problem, missing }: Stopped): string | null {
  const losses = readMissing(missing).map(
    ({ table, name }) => `The ${WORDS[table] ?? "record"} “${name}” that it asks for was deleted.`,
  );
  return [problem, ...losses].filter(Boolean).join(" ") || null;
}

function usesThatNeed(db: Db & TablesOf, thing: Thing, next?: string | null) {
  return mentionsOf(db, thing, {}).flatMap(({ table, row, roles }) => {
    const without = db.tables[table]?.names?.without;
    const isLost = roles.has("asked") || (roles.has("needed") && !next);
    return isLost && without ? [{ of: table, row, without }] : [];
  });
}

function thingOf(db: Db, table: string, id: string): Thing | undefined {
  const row = db.get<{ name: string; field_key: string; entity_type: string }>(
    `SELECT * FROM ${table} WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
  if (!row) return undefined;
  // Contacts and deals have no name here, because texts name them only by their ids.
  const { name = "", field_key, entity_type: entity } = row;
  return table === "custom_fields"
    ? { table, id, name: field_key, label: name, entity }
    : { table, id, name };
}

const WORDS: Record<string, string> = {
  tags: "tag",
  contact_statuses: "status",
  deal_stages: "stage",
  pipelines: "pipeline",
  custom_fields: "field",
  campaigns: "campaign",
};

function rewrite(tx: Tx, thing: Thing, next: Next): void {
  for (const { table, row, changes } of mentionsOf(tx, thing, next)) {
    if (Object.keys(changes).length > 0) update(tx, table, row.id as string, changes);
  }
}
