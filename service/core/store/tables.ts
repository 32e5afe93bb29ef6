/**
 * Declares for each table how deleting, merging, restoring, purging, resets, backups and the SQL of clients treat it. An area
 * does this once, in its `schema.ts` beside the migration that creates the table:
 *
 *   export const visitTables: Tables = {
 *     visits: {
 *       clients: { update: ["seen_at"] },     screens may read the table and change this column
 *       reset: "emptied",
 *       backup: "replaced",
 *       purged: true,
 *       links: { contact_id: goesWith("contacts"), deal_id: outlives("deals") },
 *       files: { photo: "counted" },          holds the id of a stored file
 *     },
 *   };
 *
 *   export const visits: Area = { migrations: visitMigrations, tables: visitTables, … };
 *
 * `tables.test.ts` fails if a table or a link isn't declared.
 */
import type { ZodType } from "zod";
import type { CountryCode } from "../../../domain/countries.ts";
import type { Names } from "../records/uses.ts";
import type { Tx } from "./account.ts";
import type { TableAccess, TableRights } from "./guard.ts";
import type { Messages } from "./messages.ts";
import type { Db } from "./sqlite.ts";

export interface TableChoice {
  /** What the SQL of clients may do besides reading, or "hidden" if it may not even read the table. */
  clients: TableRights | "hidden";
  /** What happens when the user resets the account. Records are "emptied"; settings are "kept". */
  reset: "emptied" | "kept";
  /**
   * What a restore that replaces everything does with the rows: they are "replaced" by those of the backup, or those are
   * "added". "none" for rows that no backup contains, such as secrets and rows that only this service can use. "stays" for
   * work in progress: no backup contains these rows, and a restore keeps them.
   */
  backup: "replaced" | "added" | "none" | "stays";
  /**
   * A condition in SQL for rows of a table that "stays" which backups contain all the same, so that this work goes on on a new
   * computer. Rows that the account has, or has finished since, aren't added.
   */
  waiting?: string;
  /** True if deleted rows are removed after 30 days (`records/purge.ts`). False if they stay, marked as deleted. */
  purged: boolean;
  /** The columns that hold the id of a row in another table. */
  links: Record<string, Link>;
  /**
   * The columns that hold the id of a stored file (`files/store.ts`). The file is deleted when no row uses it any more, so
   * each of these columns needs an index. For "counted" files, the row's `size_bytes` counts as used where the
   * user sees how much files may take. Files that come with messages are "free".
   */
  files?: Record<string, "counted" | "free">;
  /**
   * Where texts in the rows name tags, stages and the like, and what happens when one of these is deleted
   * (`records/uses.ts`).
   */
  names?: Names;
  /**
   * Returns a warning to show before records are deleted that the rows of this table belong to:
   * "2 invoices stay unpaid, and no reminders go out for them any more."
   */
  deletionWarning?: DeletionWarning | DeletionWarning[];
  /** Decides whether a waiting message about a row is still sent when its time has come (`sending/recheck.ts`). */
  messages?: Messages;
  /** Runs after the user has undone the deletion of a row (`records/deletions.ts`). */
  undone?: (tx: Tx, id: string) => void;
  /** Runs when the account's time zone changes. */
  zoneMoved?: (tx: Tx, from: string, to: string) => void;
  /** Runs when the account's country changes. */
  countryMoved?: (tx: Tx, from: CountryCode | null) => void;
  /** The columns by which merging a backup recognises a row that exists already, so that none is there twice. */
  same?: string[];
  /** Checks the values of columns (`values.ts`), so that a damaged backup can't add wrong ones. */
  values?: Record<string, ZodType>;
}

type DeletionWarning = (db: Db, deleted: Deleted) => string | undefined;

export interface Deleted {
  table: string;
  /** Their ids as JSON. */
  ids: string;
  now: string;
}

/** Tables by name. A table comes before those that link to it, because a restore adds them in this order. */
export type Tables = Record<string, TableChoice>;

export interface Link {
  to: string[];
  /** "goes" if the row is deleted and restored together with the linked one, otherwise "stays". */
  deleted: "goes" | "stays";
  /**
   * For rows that a record may have only once, such as one for each tag. If two records are merged and both have a row with equal
   * values in these columns, only the row of the kept record stays.
   */
  once?: string[];
  /** The column with the kind of record, such as "contact", if this column holds ids of several kinds. */
  kind?: string;
  /**
   * The row is deleted once the linked one can't be restored any more, because it holds words of somebody who wants to be
   * forgotten.
   */
  forgotten?: true;
  /** Returns a condition in SQL for rows that aren't deleted with the linked one. `now` is the SQL for the present time. */
  spared?: (now: string) => string;
  /** Columns that hold more about the linked record, such as its name. They are emptied when that record is removed for good. */
  says?: string[];
}

type Details = Pick<Link, "once" | "kind" | "forgotten" | "spared" | "says">;

/** The row is deleted and restored together with the linked one. */
export function goesWith(to: string | string[], details: Details = {}): Link {
  return { to: [to].flat(), deleted: "goes", ...details };
}

/**
 * The row stays when the linked one is deleted. When that one is removed for good, the link is emptied, or the row is removed
 * too if the column can't be empty.
 */
export function outlives(to: string | string[], details: Details = {}): Link {
  return { to: [to].flat(), deleted: "stays", ...details };
}

export interface LinkFrom extends Link {
  table: string;
  column: string;
}

/** Finds the columns of all tables that link to a table. */
export function linksTo(tables: Tables, target: string): LinkFrom[] {
  return Object.entries(tables).flatMap(([table, { links }]) =>
    Object.entries(links)
      .filter(([, link]) => link.to.includes(target))
      .map(([column, link]) => ({ ...link, table, column })),
  );
}

/** Finds the links by which rows are deleted together with those of a table. */
export function cascadingLinks(tables: Tables, table: string): LinkFrom[] {
  return linksTo(tables, table).filter((link) => link.deleted === "goes");
}

/** For a table that joins two others, such as contacts and tags, returns its two columns; for other tables an empty list. */
export function joinedTables(tables: Tables, table: string): { column: string; to: string }[] {
  const { links = {} } = tables[table] ?? {};
  const joins = Object.entries(links).flatMap(([column, { once = [] }]) =>
    once.filter((other) => links[other]?.deleted === "goes").flatMap((other) => [column, other]),
  );
  return [...new Set(joins)].flatMap((column) =>
    (links[column]?.to ?? []).map((to) => ({ column, to })),
  );
}

/** Returns the kind of record that a table holds, as stored in columns for several kinds: "company" for "companies". */
export const entityOf = (table: string) => table.replace(/ies$/, "y").replace(/s$/, "");

export function tablesWhere(tables: Tables, holds: (choice: TableChoice) => boolean): string[] {
  return Object.keys(tables).filter((name) => holds(tables[name] as TableChoice));
}

/** True if the table's files count against the space of the account. */
export function isCounted({ files = {} }: TableChoice): boolean {
  return Object.values(files).includes("counted");
}

export function clientAccess(tables: Tables): TableAccess {
  return Object.fromEntries(
    Object.entries(tables).flatMap(([name, { clients }]) =>
      clients === "hidden" ? [] : [[name, clients]],
    ),
  );
}
