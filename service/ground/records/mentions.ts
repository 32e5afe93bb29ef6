/** Finds what a column's text calls by its name or id, and what it says once that is called otherwise (`uses.ts`). */
import type { Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import type { Tables } from "../store/tables.ts";

/** What others may name. */
export interface Thing {
  /** "choices" for a choice of a custom field, which has no row of its own. */
  table: string;
  id: string;
  /** As they call it: a tag's name, but the key of a custom field. */
  name: string;
  /** As people read it, where that is something else. */
  label?: string;
  /** The kind of record that it is for. */
  entity?: string;
  /** The key of the custom field that a choice belongs to. */
  field?: string;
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
  /** By one of several of which any will do, while another one is there (`isImported`): that one goes on without it. */
  offered: Calls;
  /** By what can't be done without it, but as well with what takes its place. */
  needed: Calls;
  /** By what puts it on others, and goes on without it. */
  given: Calls;
  /** Returns false for the name or id of the thing itself, and of others of its kind that are deleted already. */
  isThere(called: unknown): boolean;
  /**
   * Returns the new name of a thing whose old one another thing keeps, such as a stage that several pipelines have. What
   * keeps out both by that name has to keep out the new one, too.
   */
  also(read: unknown): string | undefined;
  /** Words that stand beside its id, to be read. */
  words(id: unknown, words: unknown): unknown;
}

/** For `JSON.parse` of a column. */
export type Mentions = (
  mention: Mention,
  row: Readonly<Row>,
) => (this: Record<string, unknown>, key: string, value: unknown) => unknown;

export interface Names {
  columns: Record<string, Mentions>;
  /** Other columns that these have to know. */
  beside?: string[];
  /** What becomes of a row that asks for what is gone, or needs it. Its column `missing` lists all that is gone. */
  without?: {
    /** For the question that comes before. */
    told(row: Readonly<Row>): string | undefined;
    /** Stops what the row does. `isStopped` is true if it lacks something else already. */
    stop?(tx: Tx, id: string, isStopped: boolean): void;
    /** Starts again what `stop` has stopped: all that was missing is back, as after an undo. */
    goOn?(tx: Tx, id: string): void;
  };
}

/** How a row calls it. */
type Role = "asked" | "offered" | "needed" | "given";

export interface TablesOf {
  readonly tables: Tables;
}

/** What it is called from now on; where only `needed` is told, what asks for it is left as it is. */
export type Next = Partial<Record<"asked" | "needed", Thing>>;

type Row = Record<string, unknown>;

interface Found {
  table: string;
  row: Row;
  roles: Set<Role>;
  changes: Record<string, string>;
}

/** The rows that name it, and what their columns hold once it is called otherwise. */
export function mentionsOf(db: Db & TablesOf, thing: Thing, next: Next): Found[] {
  const others = othersBeside(db, thing);
  return Object.entries(db.tables).flatMap(([table, { names }]) => {
    if (!names) return [];
    const { columns, beside = [], without } = names;
    const texts = Object.keys(columns);
    const read = ["id", "name", ...texts, ...beside, ...(without ? ["missing"] : [])];
    // People and deals are called by their ids alone, which few texts hold.
    const isCalled = thing.name ? "1" : texts.map((text) => `instr(${text}, ?1)`).join(" OR ");
    const rows = db.all<Row>(
      `SELECT ${read.join(", ")} FROM ${table} WHERE deleted_at IS NULL AND (${isCalled})`,
      ...(thing.name ? [] : [thing.id]),
    );
    return rows.flatMap((row) => {
      const { mention, roles } = lookingFor(thing, next, others);
      const changes = changesIn(row, columns, mention);
      const isFound = roles.size > 0 || Object.keys(changes).length > 0;
      return isFound ? [{ table, row, roles, changes }] : [];
    });
  });
}

/** Of the columns given, those that say something else by now. */
function changesIn(row: Row, columns: Names["columns"], mention: Mention): Found["changes"] {
  const changes: Found["changes"] = {};
  for (const [column, mentions] of Object.entries(columns)) {
    const json = row[column];
    if (typeof json !== "string" || !json) continue;
    const next = JSON.stringify(JSON.parse(json, mentions(mention, row)));
    if (next !== JSON.stringify(JSON.parse(json))) changes[column] = next;
  }
  return changes;
}

/** `roles` fills as a row is read. Another pipeline may have a stage of the same name: then only the id tells. */
function lookingFor(
  thing: Thing,
  { asked, needed = asked }: Next,
  others: Others,
): { mention: Mention; roles: Set<Role> } {
  const roles = new Set<Role>();
  const isShared = !thing.name || others.living.has(plain(thing.name));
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
    isThere(called) {
      const name = plain(`${called}`);
      if (others.living.has(name)) return true;
      return called !== thing.id && name !== plain(thing.name) && !others.gone.has(name);
    },
    also: (read) =>
      isShared && asked && asked.id === thing.id && isNamed(thing, read) ? asked.name : undefined,
    words: (id, words) =>
      needed && (id === thing.id || id === needed.id)
        ? replaceEnd(`${words}`, thing.name, needed.name)
        : words,
  };
  return { mention, roles };
}

const plain = (name: string): string => name.trim().normalize().toLowerCase();

const isNamed = ({ name }: Thing, read: unknown): boolean =>
  typeof read === "string" && plain(read) === plain(name);

/** The names and ids of other things of the same kind. */
interface Others {
  living: Set<string>;
  gone: Set<string>;
}

/** Reads nothing for people and deals, which are called by their ids alone, or for choices, which have no rows. */
function othersBeside(db: Db, { table, id, name, entity, field }: Thing): Others {
  const [column, isAlike] =
    table === "custom_fields" ? ["field_key", "entity_type = ?2"] : ["name", "?2 IS NULL"];
  const rows =
    name && !field
      ? db.all<{ id: string; name: string; is_gone: 0 | 1 }>(
          `SELECT id, ${column} AS name, deleted_at IS NOT NULL AS is_gone FROM ${table}
           WHERE id <> ?1 AND ${isAlike}`,
          id,
          entity,
        )
      : [];
  const called = (isGone: 0 | 1) =>
    new Set(rows.flatMap((row) => (row.is_gone === isGone ? [row.id, plain(row.name)] : [])));
  return { living: called(0), gone: called(1) };
}

/** Stages stand behind the name of their pipeline. */
const replaceEnd = (words: string, end: string, next: string): string =>
  words.endsWith(end) ? words.slice(0, -end.length) + next : words;
