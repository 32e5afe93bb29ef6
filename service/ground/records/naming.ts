/**
 * Steps, filters and mappings call tags, stages and the like by their names, as people do, or by their ids. Beside its
 * tables each area says where, and what becomes of a row that asks for something that is gone:
 *
 *   workflows: {
 *     …
 *     names: {
 *       columns: { steps: namesInWorkflows },
 *       without: { told: (name) => `The workflow “${name}” pauses.`, lose: pauseWithout, find: goOnWith },
 *     },
 *   }
 *
 * Whoever renames, merges or deletes such a thing says so here, and all that names it follows.
 */
import { type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import type { Tables } from "../store/tables.ts";

/** What others may name. */
export interface Thing {
  table: string;
  id: string;
  /** As they call it: a tag's name, but the key of a custom field. */
  name: string;
  /** As people read it, where that is something else. */
  label?: string;
  /** The kind of record that it is for. */
  entity?: string;
}

/** What was read comes back, or what the thing is called from now on. */
interface Calls {
  name(read: unknown): unknown;
  id(read: unknown): unknown;
}

export interface Mention {
  thing: Thing;
  /** By conditions and audiences. They ask for this one alone, and mean nothing without it. */
  asked: Calls;
  /** By one of several conditions of which any will do: the others go on without it. */
  offered: Calls;
  /** By what can't be done without it, but as well with what takes its place. */
  needed: Calls;
  /** By what puts it on others, and goes on without it. */
  given: Calls;
  /** Words that stand beside its id, to be read. */
  words(id: unknown, words: unknown): unknown;
}

/** For `JSON.parse` of a column. */
export type Mentions = (
  mention: Mention,
  row: Readonly<Record<string, unknown>>,
) => (this: Record<string, unknown>, key: string, value: unknown) => unknown;

export interface Names {
  columns: Record<string, Mentions>;
  /** Other columns that these have to know. */
  beside?: string[];
  /** What becomes of a row that asks for what is gone, or needs it. */
  without?: {
    /** For the question that comes before, given the row's name. */
    told(name: string): string;
    /** The reason ends up where people look at the row. */
    lose(tx: Tx, id: string, reason: string): void;
    /** It is back, as after an undo. */
    find?(tx: Tx, reason: string): void;
  };
}

type Role = "asked" | "offered" | "needed" | "given";

/** Before it has its new name. */
export function carryName(tx: Tx, table: string, id: string, name: string): void {
  const thing = thingOf(tx, table, id);
  if (thing && thing.name !== name) rewrite(tx, thing, { asked: { ...thing, name } });
}

/** It is one with another now, which goes by its id. */
export function carryOver(tx: Tx, table: string, id: string, into: string): void {
  const [thing, next] = [thingOf(tx, table, id), thingOf(tx, table, into)];
  if (thing && next) rewrite(tx, thing, { asked: next });
}

/** Before it is deleted. Steps go on with what takes its place; what asks for it stops, and says why. */
export function loseThing(tx: Tx, table: string, id: string, next?: string | null): void {
  const thing = thingOf(tx, table, id);
  if (!thing) return;
  for (const { row, without } of stoppingWithout(tx, thing, next)) {
    without.lose(tx, row.id as string, reasonOf(thing));
  }
  const instead = next && thingOf(tx, table, next);
  if (instead) rewrite(tx, thing, { needed: instead });
}

/** After it was restored. */
export function findThing(tx: Tx, table: string, id: string): void {
  const thing = thingOf(tx, table, id);
  if (!thing) return;
  for (const { names } of Object.values(tx.tables)) names?.without?.find?.(tx, reasonOf(thing));
}

/** What will stop, in sentences. */
export function toldOfLoss(tx: Db & TablesOf, table: string, id: string, next?: string): string[] {
  const thing = thingOf(tx, table, id);
  if (!thing) return [];
  return stoppingWithout(tx, thing, next).map(({ row, without }) => without.told(`${row.name}`));
}

const ASKED_FOR = "that it asks for was deleted.";

const reasonOf = ({ table, name, label = name }: Thing): string =>
  `The ${WORDS[table] ?? "record"} “${label}” ${ASKED_FOR}`;

/** Whether a row's problem is such a reason. It is over once the row asks for something else. */
export const isLoss = (problem: string | null): boolean => problem?.endsWith(ASKED_FOR) ?? false;

function stoppingWithout(db: Db & TablesOf, thing: Thing, next?: string | null) {
  return mentionsOf(db, thing, {}).flatMap(({ table, row, roles }) => {
    const without = db.tables[table]?.names?.without;
    const isLost = roles.has("asked") || (roles.has("needed") && !next);
    return isLost && without ? [{ row, without }] : [];
  });
}

interface TablesOf {
  readonly tables: Tables;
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

/** What it is called from now on; where only `needed` is told, what asks for it is left as it is. */
type Next = Partial<Record<"asked" | "needed", Thing>>;

function rewrite(tx: Tx, thing: Thing, next: Next): void {
  for (const { table, row, changes } of mentionsOf(tx, thing, next)) {
    if (Object.keys(changes).length > 0) update(tx, table, row.id as string, changes);
  }
}

interface Found {
  table: string;
  row: Record<string, unknown>;
  roles: Set<Role>;
  changes: Record<string, string>;
}

/** The rows that name it, and what their columns hold once it is called otherwise. */
function mentionsOf(db: Db & TablesOf, thing: Thing, { asked, needed = asked }: Next): Found[] {
  const isShared = !thing.name || hasNamesake(db, thing);
  const found: Found[] = [];
  for (const [table, { names }] of Object.entries(db.tables)) {
    if (!names) continue;
    const columns = Object.entries(names.columns);
    const read = ["id", "name", ...Object.keys(names.columns), ...(names.beside ?? [])];
    const rows = db.all<Record<string, unknown>>(
      `SELECT ${read.join(", ")} FROM ${table} WHERE deleted_at IS NULL`,
    );
    for (const row of rows) {
      const roles = new Set<Role>();
      const calls = (role: Role, next: Thing | undefined): Calls => {
        const see = (isIt: boolean, read: unknown, now: unknown) => {
          if (isIt) roles.add(role);
          return isIt && next ? now : read;
        };
        return {
          name: (read) => see(!isShared && isNamed(thing, read), read, next?.name),
          id: (read) => see(read === thing.id, read, next?.id),
        };
      };
      const mention: Mention = {
        thing,
        asked: calls("asked", asked),
        offered: calls("offered", asked),
        needed: calls("needed", needed),
        given: calls("given", needed),
        words: (id, words) =>
          needed && (id === thing.id || id === needed.id)
            ? replaceEnd(`${words}`, thing.name, needed.name)
            : words,
      };
      const changes: Found["changes"] = {};
      for (const [column, mentions] of columns) {
        const json = row[column];
        if (typeof json !== "string" || !json) continue;
        const next = JSON.stringify(JSON.parse(json, mentions(mention, row)));
        if (next !== JSON.stringify(JSON.parse(json))) changes[column] = next;
      }
      if (roles.size > 0 || Object.keys(changes).length > 0) {
        found.push({ table, row, roles, changes });
      }
    }
  }
  return found;
}

const isNamed = ({ name }: Thing, read: unknown): boolean =>
  typeof read === "string" && read.trim().toLowerCase() === name.toLowerCase();

/** Another pipeline, for one, may have a stage of the same name. Then a name alone may mean that one. */
const hasNamesake = (db: Db, { table, id, name }: Thing): boolean =>
  table !== "custom_fields" &&
  db.get(`SELECT 1 FROM ${table} WHERE name = ? AND id <> ? AND deleted_at IS NULL`, name, id) !==
    undefined;

/** Stages stand behind the name of their pipeline. */
const replaceEnd = (words: string, end: string, next: string): string =>
  words.endsWith(end) ? words.slice(0, -end.length) + next : words;
