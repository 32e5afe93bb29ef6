/**
 * Finds the tags, stages and the like ("things") that stored texts name, such as the steps of a workflow, and changes the
 * names in these texts (`uses.ts`).
 */
import type { Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import type { Tables } from "../store/tables.ts";

/** Something that texts name: a tag, stage, status, pipeline or field. */
export interface Thing {
  /** "choices" for a choice of a custom field, which has no row of its own. */
  table: string;
  id: string;
  /** The name as used in the texts: a tag's name, but the key of a custom field. */
  name: string;
  /** The name that people see, if it is another one. */
  label?: string;
  /** The kind of record that a custom field is for. */
  entity?: string;
  /** The key of the custom field that a choice belongs to. */
  field?: string;
}

/**
 * Each function gets the name or id that was read from a text. Returns the thing's new one, or the same if it is another
 * thing's.
 */
interface Renaming {
  name(read: unknown): unknown;
  id(read: unknown): unknown;
}

export interface Mention {
  thing: Thing;
  /** For conditions and audiences that depend on this thing alone, and mean nothing without it. */
  asked: Renaming;
  /**
   * For a list of which any thing is enough. While another one of the list exists (`isThere`), the condition works without
   * this one.
   */
  offered: Renaming;
  /** For steps that need this thing, but work as well with the one that takes its place. */
  needed: Renaming;
  /** For steps that give the thing to records, and go on without it. */
  given: Renaming;
  /** Returns false for the name or id of this thing, and of other things of its kind that are deleted. */
  isThere(called: unknown): boolean;
  /**
   * Returns the new name if another thing keeps the old one, such as a stage of the same name in another pipeline. A
   * condition that excludes both by their name then has to exclude the new name too.
   */
  also(read: unknown): string | undefined;
  /** Changes the readable words that are stored beside an id. */
  words(id: unknown, words: unknown): unknown;
}

/** Returns the second argument for `JSON.parse` of a column. */
export type Mentions = (
  mention: Mention,
  row: Readonly<Row>,
) => (this: Record<string, unknown>, key: string, value: unknown) => unknown;

export interface Names {
  columns: Record<string, Mentions>;
  /** Other columns that the functions in `columns` have to read. */
  beside?: string[];
  /** Handles a row that depends on a deleted thing. The row's column `missing` lists all deleted things that it depends on. */
  without?: {
    /** Returns the warning that is shown before the thing is deleted. */
    warning(row: Readonly<Row>): string | undefined;
    /** Stops the row's work. `isStopped` is true if another thing was missing already. */
    stop?(tx: Tx, id: string, isStopped: boolean): void;
    /** Starts the work again, when all missing things exist again, such as after an undo. */
    resume?(tx: Tx, id: string): void;
  };
}

/** How a row uses the thing. */
type Role = "asked" | "offered" | "needed" | "given";

export interface TablesOf {
  readonly tables: Tables;
}

/** The thing to name from now on. If only `needed` is set, conditions and audiences keep the old name. */
export type Next = Partial<Record<"asked" | "needed", Thing>>;

type Row = Record<string, unknown>;

interface RowWithMention {
  table: string;
  row: Row;
  roles: Set<Role>;
  changes: Record<string, string>;
}

/** Finds the rows that name a thing, and returns the new content of their columns. */
export function mentionsOf(db: Db & TablesOf, thing: Thing, next: Next): RowWithMention[] {
  const others = readOthers(db, thing);
  return Object.entries(db.tables).flatMap(([table, { names }]) => {
    if (!names) return [];
    const { columns, beside = [], without } = names;
    const texts = Object.keys(columns);
    const read = ["id", "name", ...texts, ...beside, ...(without ? ["missing"] : [])];
    // Contacts and deals are named only by their ids. Few texts contain one, so SQL can find these texts.
    const isCalled = thing.name ? "1" : texts.map((text) => `instr(${text}, ?1)`).join(" OR ");
    const rows = db.all<Row>(
      `SELECT ${read.join(", ")} FROM ${table} WHERE deleted_at IS NULL AND (${isCalled})`,
      ...(thing.name ? [] : [thing.id]),
    );
    return rows.flatMap((row) => {
      const { mention, roles } = createMention(thing, next, others);
      const changes = changesIn(row, columns, mention);
      const isFound = roles.size > 0 || Object.keys(changes).length > 0;
      return isFound ? [{ table, row, roles, changes }] : [];
    });
  });
}

/** Returns the columns whose content changes. */
function changesIn(
  row: Row,
  columns: Names["columns"],
  mention: Mention,
): RowWithMention["changes"] {
  const changes: RowWithMention["changes"] = {};
  for (const [column, mentions] of Object.entries(columns)) {
    const json = row[column];
    if (typeof json !== "string" || !json) continue;
    const next = JSON.stringify(JSON.parse(json, mentions(mention, row)));
    if (next !== JSON.stringify(JSON.parse(json))) changes[column] = next;
  }
  return changes;
}

/**
 * `roles` is filled while a row is read. If another thing has the same name, such as a stage of another pipeline, only the id
 * counts.
 */
function createMention(
  thing: Thing,
  { asked, needed = asked }: Next,
  others: Others,
): { mention: Mention; roles: Set<Role> } {
  const roles = new Set<Role>();
  const isShared = !thing.name || others.living.has(plain(thing.name));
  const calls = (role: Role, next: Thing | undefined): Renaming => {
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
        ? replaceAtEnd(`${words}`, thing.name, needed.name)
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

/** Reads nothing for contacts and deals, which are named only by their ids, or for choices, which have no rows. */
function readOthers(db: Db, { table, id, name, entity, field }: Thing): Others {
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

/** Replaces only the end, because the name of a stage follows that of its pipeline. */
const replaceAtEnd = (words: string, end: string, next: string): string =>
  words.endsWith(end) ? words.slice(0, -end.length) + next : words;
