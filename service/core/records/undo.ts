/**
 * Makes it possible to undo changes of many records, such as an import, for 30 days. All changes of one call are a "batch":
 *
 *   withUndo(tx, { id: batch_id, name: "imported · Spring" }, (tx) => importContacts(tx, body));
 *
 * Triggers note the former values, whichever function changes a row. `undoNextPart` restores the values that nobody has changed
 * since, and returns the rows that the batch has added, so that their areas can delete them.
 *
 * Batches can be undone in any order. If a later batch needs a row, the row stays, and the notes about it are passed on to
 * that later batch. So everything is as before when both are undone.
 */
import { deletionStamp, type Tx } from "../store/account.ts";
import type { Migration } from "../store/migrations.ts";
import type { Db } from "../store/sqlite.ts";
import { cascadingLinks, type LinkFrom, linksTo, outlives, type Tables } from "../store/tables.ts";
import { isMentioned } from "./uses.ts";

export const batchMigrations: Migration[] = [
  {
    name: "batches:1",
    writtenAt: "2027-01-01T10:04",
    run: `
      -- "Deleted" from the beginning: after 30 days it is gone, and can't be taken back any more.
      CREATE TABLE batches (
        id TEXT PRIMARY KEY, name TEXT NOT NULL, created_at TEXT NOT NULL, deleted_at TEXT NOT NULL
      );
      CREATE TABLE batch_changes (
        number INTEGER PRIMARY KEY,
        batch_id TEXT NOT NULL,
        of TEXT NOT NULL,
        row_id TEXT NOT NULL,
        -- By column, what was there and what came in its place; null of what the batch has made.
        was TEXT
      );
      CREATE INDEX batch_changes_batch ON batch_changes (batch_id, number);
    `,
  },
  {
    name: "batches:2",
    writtenAt: "2027-01-01T13:18",
    run: `CREATE INDEX batch_changes_contact ON batch_changes (row_id)
      WHERE of = 'contacts' AND was IS NULL`,
  },
  {
    name: "batches:3",
    writtenAt: "2027-01-01T13:33",
    run: `CREATE INDEX batch_changes_records ON batch_changes (batch_id, number)
      WHERE was IS NULL AND of IN ('contacts', 'deals')`,
  },
  {
    name: "batches:4",
    writtenAt: "2027-01-01T14:06",
    run: `
      CREATE INDEX batch_changes_changed ON batch_changes (batch_id, number) WHERE was IS NOT NULL;
      CREATE INDEX batch_changes_companies ON batch_changes (batch_id, number) WHERE of = 'companies';
    `,
  },
  {
    name: "batches:5",
    writtenAt: "2027-01-01T18:40",
    run: `
      -- Each batch asks what later ones have noted about the same rows.
      DROP INDEX batch_changes_contact;
      CREATE INDEX batch_changes_row ON batch_changes (row_id, number);
    `,
  },
];

const OWN = { clients: "hidden", reset: "emptied", backup: "none" } as const;

export const batchTables: Tables = {
  batches: { ...OWN, purged: true, links: {} },
  batch_changes: { ...OWN, purged: false, links: { batch_id: outlives("batches") } },
};

const TRACKED_TABLES = [
  "contacts",
  "companies",
  "deals",
  "tags",
  "contact_tags",
  "company_tags",
  "deal_tags",
  "contact_addresses",
  "company_addresses",
  "custom_field_values",
  // People who want no messages.
  "campaign_unsubscribes",
  "comm_optout_contacts",
  "email_suppressions",
  // Runs that the user has started for the changed contacts.
  "workflow_runs",
];
/** An undo keeps these rows while anything uses them, such as a workflow that was added since. */
const SHARED_TABLES = ["companies", "tags"];
const RECORD_TABLES = ["contacts", "companies", "deals"];
/** Columns that aren't noted, because they are derived from others, or change all the time. */
const IGNORED_COLUMNS =
  /^(id|user_id|created_at|updated_at|last_contacted_at|searchable_.*|.*_digits)$/;

interface Batch {
  id: string;
  name: string;
}

export function withUndo<T>(tx: Tx, { id, name }: Batch, run: (tx: Tx) => T): T {
  if (!/^[\w-]{1,100}$/.test(id)) throw new Error(`"${id}" can't name a batch.`);
  tx.run("INSERT OR IGNORE INTO batches VALUES (?, ?, ?, ?)", id, name, tx.now, deletionStamp(tx));
  const triggers = TRACKED_TABLES.flatMap((table) => triggersFor(tx, table, id));
  for (const { sql } of triggers) tx.run(sql);
  const result = run({ ...tx, batch: id });
  // If `run` throws, the transaction is rolled back, and these triggers with it.
  for (const trigger of triggers) tx.run(`DROP TRIGGER temp.${trigger.name}`);
  return result;
}

/** The value of `was` for a row that a batch has found, but not changed. */
const FOUND = "{}";

/** Notes the rows that an import has found. They stay when an earlier import that has added or changed them is undone. */
export function noteFound(tx: Tx, table: string, ids: Iterable<string>): void {
  if (!tx.batch) return;
  tx.run(
    `INSERT INTO batch_changes (batch_id, of, row_id, was)
     SELECT ?, ?, value, '${FOUND}' FROM json_each(?)`,
    tx.batch,
    table,
    JSON.stringify([...ids]),
  );
}

/**
 * Returns those of the given rows that make a new row with the same content unnecessary. Rows added by a batch don't count
 * outside of batches, because an undo of the batch would delete them.
 */
export function permanentRows<Row extends { id: string }>(
  tx: Tx,
  table: string,
  rows: Row[],
): Row[] {
  const ids = rows.map(({ id }) => id);
  if (tx.batch) {
    noteFound(tx, table, ids);
    return rows;
  }
  const made = tx.all<{ row_id: string }>(
    "SELECT row_id FROM batch_changes WHERE row_id IN (SELECT value FROM json_each(?)) AND was IS NULL",
    JSON.stringify(ids),
  );
  const undoable = new Set(made.map(({ row_id }) => row_id));
  return rows.filter(({ id }) => !undoable.has(id));
}

function triggersFor(db: Db, table: string, batch: string): { name: string; sql: string }[] {
  const columns = db
    .all<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`)
    .map(({ name }) => name)
    .filter((name) => !IGNORED_COLUMNS.test(name));
  const note = (row: string, was: string) =>
    `INSERT INTO batch_changes (batch_id, of, row_id, was) VALUES ('${batch}', '${table}', ${row}.id, ${was})`;
  const each = columns.map((name) => `SELECT '${name}' AS n, OLD.${name} AS o, NEW.${name} AS w`);
  const changed = columns.map((name) => `OLD.${name} IS NOT NEW.${name}`).join(" OR ");
  const was = `(SELECT json_group_object(n, json_array(o, w)) FROM (${each.join(" UNION ALL ")}) WHERE o IS NOT w)`;
  const trigger = (name: string, event: string, body: string) => ({
    name,
    sql: `CREATE TEMP TRIGGER ${name} AFTER ${event} BEGIN ${body}; END`,
  });
  return [
    trigger(`batch_${table}_made`, `INSERT ON main.${table}`, note("NEW", "NULL")),
    trigger(`batch_${table}_changed`, `UPDATE ON main.${table} WHEN ${changed}`, note("OLD", was)),
  ];
}

export const batches = (db: Db): (Batch & { created_at: string })[] =>
  db.all("SELECT id, name, created_at FROM batches ORDER BY created_at DESC LIMIT 20");

/** Returns the `deleted_at` of a batch. During an undo, this is the one that the deleted records get. */
export const batchStamp = (db: Db, id: string): string | undefined =>
  db.get<{ deleted_at: string }>("SELECT deleted_at FROM batches WHERE id = ?", id)?.deleted_at;

export function setBatchStamp(tx: Tx, id: string, stamp = batchStamp(tx, id)): void {
  tx.run("UPDATE batches SET deleted_at = ? WHERE id = ?", stamp ?? null, id);
}

/**
 * Call it when two contacts are merged. If the kept one was added by an import and the other one was not, the kept one stays
 * when the import is undone.
 */
export function keepMerged(tx: Tx, keptId: string, otherId: string): void {
  const made = "of = 'contacts' AND was IS NULL AND row_id";
  tx.run(
    `DELETE FROM batch_changes WHERE ${made} = ?
       AND batch_id NOT IN (SELECT batch_id FROM batch_changes WHERE ${made} = ?)`,
    keptId,
    otherId,
  );
  const found = `UPDATE batch_changes SET row_id = ? WHERE row_id = ? AND was = '${FOUND}'`;
  tx.run(found, keptId, otherId);
}

/** Renames a choice of a custom field in the noted values, so that an undo doesn't restore the old name. */
export function renameNotedChoice(tx: Tx, valueIds: string[], from: string, to: string): void {
  const [was, is] = ["was ->> '$.value[0]'", "was ->> '$.value[1]'"];
  tx.run(
    `UPDATE batch_changes SET was = json_replace(was,
       '$.value[0]', iif(${was} = ?1, ?2, ${was}), '$.value[1]', iif(${is} = ?1, ?2, ${is}))
     WHERE row_id IN (SELECT value FROM json_each(?3)) AND ?1 IN (${was}, ${is})`,
    from,
    to,
    JSON.stringify(valueIds),
  );
}

const PAGE_SIZE = 500;

/** Returns the ids of the contacts or deals that an undo of the batch would delete, page by page. */
export function* addedByBatch(db: Db, id: string, of: "contacts" | "deals"): Generator<string[]> {
  let rows: { number: number; row_id: string }[] = [];
  do {
    // The condition with both tables is that of the index `batch_changes_records`.
    rows = db.all(
      `SELECT number, row_id FROM batch_changes n
       WHERE batch_id = ? AND number > ? AND was IS NULL AND of IN ('contacts', 'deals') AND +of = ?
         AND NOT EXISTS (SELECT 1 FROM batch_changes later WHERE later.row_id = n.row_id
           AND later.number > n.number AND later.was = '${FOUND}' AND later.batch_id <> n.batch_id)
       ORDER BY number LIMIT ${PAGE_SIZE}`,
      id,
      rows.at(-1)?.number ?? 0,
      of,
    );
    yield rows.map((row) => row.row_id);
  } while (rows.length === PAGE_SIZE);
}

export const rowsAddedBy = (db: Db, id: string, table: string, max = 1_000_000): string[] =>
  db
    .all<{ row_id: string }>(
      `SELECT row_id FROM batch_changes WHERE batch_id = ? AND of = ? AND was IS NULL
       ORDER BY number LIMIT ?`,
      id,
      table,
      max,
    )
    .map(({ row_id }) => row_id);

/** The condition for rows that a batch has added. It is fast for a few rows, also if the batch is a large import. */
export const wasAddedBy = (rowId: string) =>
  `EXISTS (SELECT 1 FROM batch_changes WHERE row_id = ${rowId} AND batch_id = ? AND was IS NULL)`;

export interface UndoResult {
  /** The ids of the rows that the batch has added, by table, the newest first. */
  made: Map<string, string[]>;
  /** The restored rows. `was` has the values by column, from before and after the batch. */
  changed: { of: string; id: string; was: Record<string, [before: unknown, after: unknown]> }[];
  /** Counts the records that stay, because a later batch needs them. `name` is that of the later batch. */
  kept: { name: string; count: number }[];
  isLeft: boolean;
}

/** Few, because other requests wait meanwhile. */
const BATCH_SIZE = 250;

/**
 * The order in which rows are undone. Contacts and deals come first, so that the rows that belong to them are deleted with
 * them, and can be restored with them. Companies and tags come last, because nothing uses them any more by then. Each
 * condition has an index.
 */
const UNDO_ORDER = [
  "was IS NULL AND of IN ('contacts', 'deals')",
  "was IS NOT NULL",
  "of = 'companies'",
  "of <> 'tags'",
  "true",
];

interface BatchChange {
  number: number;
  of: string;
  row_id: string;
  was: string | null;
}

/** Undoes the next part of a batch, the newest changes first. Call it again while `isLeft` is true. */
export function undoNextPart(tx: Tx, id: string): UndoResult {
  let rows: BatchChange[] = [];
  const step = UNDO_ORDER.findIndex((which) => {
    rows = tx.all<BatchChange>(
      `SELECT number, of, row_id, was FROM batch_changes WHERE batch_id = ? AND ${which}
       ORDER BY number DESC LIMIT ${BATCH_SIZE}`,
      id,
    );
    return rows.length > 0;
  });
  const left = keepFoundRows(tx, id, rows);
  if (left) return { made: new Map(), changed: [], kept: left, isLeft: true };

  const changed = rows.filter(({ of, row_id, was }) => was && restoreValues(tx, of, row_id, was));
  const inUse = new Set(rows.filter((row) => !row.was && isInUse(tx, row)));
  const isLeft = (step >= 0 && step < UNDO_ORDER.length - 1) || rows.length === BATCH_SIZE;
  for (const row of rows) {
    const next = inUse.has(row) ? nextBatchLinking(tx, id, row) : nextBatchChanging(tx, id, row);
    if (next) tx.run("UPDATE batch_changes SET batch_id = ? WHERE number = ?", next, row.number);
    else tx.run("DELETE FROM batch_changes WHERE number = ?", row.number);
  }
  if (!isLeft) tx.run("DELETE FROM batches WHERE id = ?", id);
  const made = rows.filter((row) => !row.was && !inUse.has(row));
  return {
    made: new Map(
      [...Map.groupBy(made, ({ of }) => of)].map(([of, all]) => [of, all.map((row) => row.row_id)]),
    ),
    changed: changed.map(({ of, row_id: id, was }) => ({ of, id, was: JSON.parse(was as string) })),
    kept: [],
    isLeft,
  };
}

/**
 * Keeps the rows that later imports have found, by passing all notes about them on to the next of these imports. Returns
 * undefined if there are no such rows. If this batch is an edit of many records, it has neither added nor found rows, so its
 * changes are undone anyway.
 */
function keepFoundRows(tx: Tx, id: string, rows: BatchChange[]): UndoResult["kept"] | undefined {
  const found = tx.all<{ of: string; row_id: string; next: string; name: string }>(
    `SELECT n.of, n.row_id, later.batch_id AS next, b.name, min(later.number)
     FROM batch_changes n
     CROSS JOIN batch_changes later ON later.row_id = n.row_id AND later.number > n.number
       AND later.was = '${FOUND}' AND later.batch_id <> n.batch_id
     CROSS JOIN batches b ON b.id = later.batch_id
     WHERE n.number IN (SELECT value FROM json_each(?)) AND (n.was IS NULL OR n.was = '${FOUND}')
     GROUP BY n.row_id`,
    JSON.stringify(rows.map(({ number }) => number)),
  );
  if (found.length === 0) return undefined;
  const groups = Map.groupBy(found, ({ of, next }) => `${of} ${next}`).values();
  return [...groups].flatMap((some) => {
    const [{ of, next, name }] = some as [(typeof some)[number]];
    const ids = JSON.stringify(some.map(({ row_id }) => row_id));
    const hand = "UPDATE batch_changes SET batch_id = ?1 WHERE +batch_id = ?2 AND row_id IN";
    tx.run(`${hand} (SELECT value FROM json_each(?3))`, next, id, ids);
    for (const { table, column } of cascadingLinks(tx.tables, of)) {
      if (!TRACKED_TABLES.includes(table)) continue;
      const parts = `SELECT id FROM ${table} WHERE ${column} IN (SELECT value FROM json_each(?3))`;
      tx.run(`${hand} (${parts})`, next, id, ids);
    }
    return RECORD_TABLES.includes(of) ? [{ name, count: some.length }] : [];
  });
}

/** Finds the next batch that has changed the row too. Its undo needs the notes of this one to restore the first value. */
function nextBatchChanging(
  tx: Tx,
  id: string,
  { of, row_id, number, was }: BatchChange,
): string | undefined {
  if (was === FOUND || (!was && RECORD_TABLES.includes(of))) return undefined;
  return tx.get<{ batch_id: string }>(
    `SELECT batch_id FROM batch_changes
     WHERE row_id = ? AND number > ? AND batch_id <> ? AND was <> '${FOUND}' ORDER BY number LIMIT 1`,
    row_id,
    number,
    id,
  )?.batch_id;
}

/** Lists the columns that link to a company or tag, without the activity log. A company's own addresses and tags don't count. */
const linksToShared = (tx: Tx, table: string): LinkFrom[] =>
  linksTo(tx.tables, table).filter(
    ({ kind, deleted, once }) => !once?.length && (!kind || deleted === "goes"),
  );

const isInUse = (tx: Tx, { of, row_id }: BatchChange): boolean =>
  SHARED_TABLES.includes(of) &&
  (linksToShared(tx, of).some((link) =>
    tx.get(
      `SELECT 1 FROM ${link.table} WHERE ${link.column} = ? AND deleted_at IS NULL LIMIT 1`,
      row_id,
    ),
  ) ||
    (of === "tags" && isMentioned(tx, of, row_id)));

/** Finds another batch that has added, changed or found a row that links to the company or tag. */
function nextBatchLinking(tx: Tx, id: string, { of, row_id }: BatchChange): string | undefined {
  for (const { table, column } of linksToShared(tx, of)) {
    const next = tx.get<{ batch_id: string }>(
      `SELECT n.batch_id FROM ${table} t CROSS JOIN batch_changes n ON n.row_id = t.id
       WHERE t.${column} = ? AND t.deleted_at IS NULL AND n.batch_id <> ? LIMIT 1`,
      row_id,
      id,
    );
    if (next) return next.batch_id;
  }
  return undefined;
}

/** Restores the columns that nobody has changed since. Returns false if there were none. */
function restoreValues(tx: Tx, table: string, id: string, was: string): boolean {
  const columns = Object.keys(JSON.parse(was));
  if (columns.length === 0) return false;
  const isAsLeft = (name: string) => `${name} IS ?1 ->> '$.${name}[1]'`;
  const put = columns.map(
    (name) => `${name} = iif(${isAsLeft(name)}, ?1 ->> '$.${name}[0]', ${name})`,
  );
  const sql = `UPDATE ${table} SET ${put.join(", ")}, updated_at = ?2
    WHERE id = ?3 AND (${columns.map(isAsLeft).join(" OR ")})`;
  return tx.run(sql, was, tx.now, id) > 0;
}
