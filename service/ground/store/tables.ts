/**
 * What becomes of a table. Beside the step that makes it, an area's `schema.ts` says it once, and deleting, merging,
 * restoring, purging, resets, backups and the SQL of clients follow:
 *
 *   export const visitTables: Tables = {
 *     visits: {
 *       clients: { update: ["seen_at"] },     read by screens, which may change this one column
 *       reset: "emptied",
 *       backup: "replaced",
 *       purged: true,
 *       links: { contact_id: goesWith("contacts"), deal_id: outlives("deals") },
 *       files: { photo: "counted" },          holds the id of a stored file
 *     },
 *   };
 *
 *   export const visits: Area = { steps: visitSteps, tables: visitTables, … };
 *
 * A table that says nothing fails `tables.test.ts`, and so does one that leaves out a link.
 */
import type { ZodType } from "zod";
import type { CountryCode } from "../../../domain/countries.ts";
import type { Names } from "../records/uses.ts";
import type { Tx } from "./account.ts";
import type { TableAccess, TableRights } from "./guard.ts";
import type { Messages } from "./messages.ts";
import type { Db } from "./sqlite.ts";

export interface TableChoice {
  /** What the SQL of clients may do besides reading; "hidden" where it may not even read. */
  clients: TableRights | "hidden";
  /** When the user resets the account: records are emptied, how it is set up is kept. */
  reset: "emptied" | "kept";
  /**
   * What a restore that replaces everything does: its rows are those of the backup, or the backup's are added to those
   * there. "none" for what no backup holds: secrets, and what only this service can make use of. "stays" for what is
   * under way, and goes on whatever is put back here: no backup holds it, and it outlives one.
   */
  backup: "replaced" | "added" | "none" | "stays";
  /** Whether what was deleted is gone for good after 30 days (`records/purge.ts`), or stays as a mark that it was. */
  purged: boolean;
  /** The columns that name a row of another table. */
  links: Record<string, Link>;
  /**
   * The columns that name a stored file (`files/store.ts`), which goes when no row names it any more. Index them. Of
   * what is "counted", the row's `size_bytes` takes from the room that an account has; what comes with messages is free.
   */
  files?: Record<string, "counted" | "free">;
  /** How texts within its rows call things of other tables, and what the row does without them (`records/uses.ts`). */
  names?: Names;
  /**
   * What people should know before records are deleted that its rows belong to, beyond what the question says already:
   * "2 invoices stay unpaid, and no reminders go out for them any more."
   */
  deletionWarning?: (db: Db, deleted: Deleted) => string | undefined;
  /** Whether a message about one of the rows still goes out when its time has come (`sending/recheck.ts`). */
  messages?: Messages;
  /** What else is to be done once a press has brought back a row that was just deleted (`records/deletions.ts`). */
  undone?: (tx: Tx, id: string) => void;
  /** What is to be done when the account moves to another time zone. */
  zoneMoved?: (tx: Tx, from: string, to: string) => void;
  /** The same for another country. */
  countryMoved?: (tx: Tx, from: CountryCode | null) => void;
  /** Rows that are equal in these are one thing: merging a backup doesn't double them. */
  same?: string[];
  /** What a column holds beyond its type (`values.ts`), so that a damaged backup can't bring anything else. */
  values?: Record<string, ZodType>;
}

export interface Deleted {
  table: string;
  /** Their ids as JSON. */
  ids: string;
  now: string;
}

/** By name. One that others name stands before them, so that a restore brings it first. */
export type Tables = Record<string, TableChoice>;

export interface Link {
  to: string[];
  /** Whether the row goes with what it names and comes back with it, or lives on. */
  deleted: "goes" | "stays";
  /** What a record has only once: of two that are merged, the kept one's row stays where these columns are equal. */
  once?: string[];
  /** The column that holds the kind of record, "contact" for one, where ids of several stand in one. */
  kind?: string;
  /** The row lives on for as long as that can be restored: it keeps what somebody said who wants to be forgotten. */
  forgotten?: true;
  /** Returns a condition in SQL for the rows that live on all the same. `now` stands for the time. */
  spared?: (now: string) => string;
  /** What else the row says of who is gone for good: these columns are emptied then. */
  says?: string[];
}

type Details = Pick<Link, "once" | "kind" | "forgotten" | "spared" | "says">;

/** Deleted and restored with what it names. */
export function goesWith(to: string | string[], details: Details = {}): Link {
  return { to: [to].flat(), deleted: "goes", ...details };
}

/** Stays when that is deleted. Once it is gone for good the row names nothing, or goes if it has to name something. */
export function outlives(to: string | string[], details: Details = {}): Link {
  return { to: [to].flat(), deleted: "stays", ...details };
}

export interface LinkFrom extends Link {
  table: string;
  column: string;
}

/** Whatever names rows of a table. */
export function linksTo(tables: Tables, target: string): LinkFrom[] {
  return Object.entries(tables).flatMap(([table, { links }]) =>
    Object.entries(links)
      .filter(([, link]) => link.to.includes(target))
      .map(([column, link]) => ({ ...link, table, column })),
  );
}

/** What goes with the rows of a table. It may have parts of its own. */
export function cascadingLinks(tables: Tables, table: string): LinkFrom[] {
  return linksTo(tables, table).filter((link) => link.deleted === "goes");
}

/** Returns the columns of the two things that a row joins, such as a contact and a tag; nothing for other rows. */
export function joinedBy(tables: Tables, table: string): { column: string; to: string }[] {
  const { links = {} } = tables[table] ?? {};
  const joins = Object.entries(links).flatMap(([column, { once = [] }]) =>
    once.filter((other) => links[other]?.deleted === "goes").flatMap((other) => [column, other]),
  );
  return [...new Set(joins)].flatMap((column) =>
    (links[column]?.to ?? []).map((to) => ({ column, to })),
  );
}

/** The kind of record that a table holds, as a column of several kinds names it: "company" for "companies". */
export const entityOf = (table: string) => table.replace(/ies$/, "y").replace(/s$/, "");

export function tablesWhere(tables: Tables, holds: (choice: TableChoice) => boolean): string[] {
  return Object.keys(tables).filter((name) => holds(tables[name] as TableChoice));
}

/** Whether its files take from the room that an account has. */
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
