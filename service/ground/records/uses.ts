/**
 * Steps, filters and mappings call tags, stages and the like by their names, as people do, or by their ids. Beside its
 * tables each area says where, and what becomes of a row that asks for something that is gone:
 *
 *   workflows: {
 *     …
 *     names: {
 *       columns: { steps: namesInWorkflows },
 *       without: { told: ({ name }) => `The workflow “${name}” pauses.`, stop: pause, goOn: resume },
 *     },
 *   }
 *
 * Whoever renames, merges or deletes such a thing says so here, and all that names it follows.
 */
import { z } from "zod";
import { type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { jsonOf } from "../store/values.ts";
import { mentionsOf, type Next, type TablesOf, type Thing } from "./mentions.ts";

export type { Mention, Names, Thing } from "./mentions.ts";

/** Before it has its new name. */
export function renameUses(tx: Tx, table: string, id: string, name: string): void {
  const thing = thingOf(tx, table, id);
  if (thing && thing.name !== name) rewrite(tx, thing, { asked: { ...thing, name } });
}

/** The same for a choice of a custom field, which is called by its word. */
export function carryChoice(
  tx: Tx,
  field: { id: string; entity_type: string; field_key: string },
  from: string,
  to: string,
): void {
  const { id, entity_type: entity, field_key } = field;
  const choice = { table: "choices", id, name: from, entity, field: field_key };
  rewrite(tx, choice, { asked: { ...choice, name: to } });
}

/** It is one with another now, which goes by its id. */
export function replaceUses(tx: Tx, table: string, id: string, into: string): void {
  const [thing, next] = [thingOf(tx, table, id), thingOf(tx, table, into)];
  if (thing && next) rewrite(tx, thing, { asked: next });
}

/** Before it is deleted. Steps go on with what takes its place; what asks for it stops, and says why. */
export function stopUses(tx: Tx, table: string, id: string, next?: string | null): void {
  const thing = thingOf(tx, table, id);
  if (!thing) return;
  const lost = asMissing(thing);
  for (const { of, row, without } of stoppingWithout(tx, thing, next)) {
    const id = row.id as string;
    const missing = readMissing(row.missing as string | null);
    without.stop?.(tx, id, missing.length > 0);
    if (missing.some((one) => isSame(one, lost))) continue;
    update(tx, of, id, { missing: JSON.stringify([...missing, lost]) });
  }
  const instead = next && thingOf(tx, table, next);
  if (instead) rewrite(tx, thing, { needed: instead });
}

/** After it was restored. What also asks for something else that was deleted stays stopped until that is back, too. */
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
      const others = missing.filter((one) => !isSame(one, found));
      if (others.length === missing.length) continue;
      const isWhole = others.length === 0;
      update(tx, of, row.id, { missing: isWhole ? null : JSON.stringify(others) });
      if (isWhole) names.without.goOn?.(tx, row.id);
    }
  }
}

/** Returns whether a filter, a step or the like calls the thing by its name or id. */
export function isMentioned(db: Db & TablesOf, table: string, id: string): boolean {
  const thing = thingOf(db, table, id);
  return thing !== undefined && mentionsOf(db, thing, {}).length > 0;
}

/** What will stop, in sentences. */
export function usesThatStop(
  tx: Db & TablesOf,
  table: string,
  id: string,
  next?: string,
): string[] {
  const thing = thingOf(tx, table, id);
  if (!thing) return [];
  return stoppingWithout(tx, thing, next).flatMap(({ row, without }) => without.told(row) ?? []);
}

/** Something deleted that a row asks for, by the name that people know it by. */
const missingThing = z.object({ table: z.string(), name: z.string() });
type MissingThing = z.output<typeof missingThing>;

/** For the column `missing`. */
export const listOfMissing = jsonOf(z.array(missingThing), "a list of what is missing");

const readMissing = (json: string | null): MissingThing[] => JSON.parse(json ?? "[]");

const asMissing = ({ table, name, label = name }: Thing): MissingThing => ({ table, name: label });

const isSame = (one: MissingThing, other: MissingThing): boolean =>
  one.table === other.table && one.name === other.name;

export interface Stopped {
  problem?: string | null;
  missing: string | null;
}

/** Returns why a row does nothing, in sentences: its own problem, and each thing that it asks for in vain. */
export function problemOf({ problem, missing }: Stopped): string | null {
  const losses = readMissing(missing).map(
    ({ table, name }) => `The ${WORDS[table] ?? "record"} “${name}” that it asks for was deleted.`,
  );
  return [problem, ...losses].filter(Boolean).join(" ") || null;
}

function stoppingWithout(db: Db & TablesOf, thing: Thing, next?: string | null) {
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
  // People and deals are called by their ids alone.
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
