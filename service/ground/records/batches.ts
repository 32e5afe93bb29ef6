/**
 * What changes many records at once, such as an import, can be taken back for as long as deleted records can:
 *
 *   recorded(tx, { id: batch_id, name: "imported · Spring" }, () => importContacts(tx, body));
 *
 * It notes what was there before, whichever function writes it. `takeBack` puts that back where nobody has changed it
 * since, and answers what the batch had made, whose areas know how to delete it.
 */
import { deletionStamp, type Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import type { Step } from "../store/steps.ts";
import { outlives, type Tables } from "../store/tables.ts";

export const batchSteps: Step[] = [
  {
    name: "batches:1",
    landed: "2027-01-01T10:04",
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
    landed: "2027-01-01T13:18",
    run: `CREATE INDEX batch_changes_contact ON batch_changes (row_id)
      WHERE of = 'contacts' AND was IS NULL`,
  },
  {
    name: "batches:3",
    landed: "2027-01-01T13:33",
    run: `CREATE INDEX batch_changes_records ON batch_changes (batch_id, number)
      WHERE was IS NULL AND of IN ('contacts', 'deals')`,
  },
  {
    name: "batches:4",
    landed: "2027-01-01T14:06",
    run: `
      CREATE INDEX batch_changes_changed ON batch_changes (batch_id, number) WHERE was IS NOT NULL;
      CREATE INDEX batch_changes_companies ON batch_changes (batch_id, number) WHERE of = 'companies';
    `,
  },
];

const OWN = { clients: "hidden", reset: "emptied", backup: "none" } as const;

export const batchTables: Tables = {
  batches: { ...OWN, purged: true, links: {} },
  batch_changes: { ...OWN, purged: false, links: { batch_id: outlives("batches") } },
};

const RECORDED = [
  "contacts",
  "companies",
  "deals",
  "tags",
  "contact_tags",
  "company_tags",
  "contact_addresses",
  "company_addresses",
  "custom_field_values",
];
/** What follows from the rest, or goes on changing. */
const OTHERS = /^(id|user_id|created_at|updated_at|last_contacted_at|searchable_.*|.*_digits)$/;

interface Batch {
  id: string;
  name: string;
}

export function recorded<T>(tx: Tx, { id, name }: Batch, run: () => T): T {
  if (!/^[\w-]{1,100}$/.test(id)) throw new Error(`"${id}" can't name a batch.`);
  tx.run("INSERT OR IGNORE INTO batches VALUES (?, ?, ?, ?)", id, name, tx.now, deletionStamp(tx));
  const triggers = RECORDED.flatMap((table) => triggersFor(tx, table, id));
  for (const { sql } of triggers) tx.run(sql);
  const result = run();
  // What fails is rolled back as a whole, with these.
  for (const trigger of triggers) tx.run(`DROP TRIGGER temp.${trigger.name}`);
  return result;
}

function triggersFor(db: Db, table: string, batch: string): { name: string; sql: string }[] {
  const columns = db
    .all<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`)
    .map(({ name }) => name)
    .filter((name) => !OTHERS.test(name));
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

/** Of its own deletion at first, then of what is deleted as it is taken back. */
export const stampOf = (db: Db, id: string): string | undefined =>
  db.get<{ deleted_at: string }>("SELECT deleted_at FROM batches WHERE id = ?", id)?.deleted_at;

export function keepStamp(tx: Tx, id: string, stamp = stampOf(tx, id)): void {
  tx.run("UPDATE batches SET deleted_at = ? WHERE id = ?", stamp ?? null, id);
}

/** Who was known before an import, and was merged into somebody it had made, stays when that is taken back. */
export function keepMerged(tx: Tx, keptId: string, otherId: string): void {
  const made = "of = 'contacts' AND was IS NULL AND row_id";
  tx.run(
    `DELETE FROM batch_changes WHERE ${made} = ?
       AND batch_id NOT IN (SELECT batch_id FROM batch_changes WHERE ${made} = ?)`,
    keptId,
    otherId,
  );
}

interface TakenBack {
  /** By table, the ids of what it had made, the last first. */
  made: Map<string, string[]>;
  /** What was put back. */
  changed: Map<string, string[]>;
  isLeft: boolean;
}

/** Others wait meanwhile. */
const AT_ONCE = 250;

/**
 * In this order, each by an index of its own: what belongs to a record goes along with it, to come back with it, and
 * nobody names a company or a tag any more that was made for others.
 */
const IN_TURN = [
  "was IS NULL AND of IN ('contacts', 'deals')",
  "was IS NOT NULL",
  "of = 'companies'",
  "true",
];

interface Noted {
  number: number;
  of: string;
  row_id: string;
  was: string | null;
}

/** Some of it, the last first. */
export function takeBack(tx: Tx, id: string): TakenBack {
  let rows: Noted[] = [];
  const turn = IN_TURN.findIndex((which) => {
    rows = tx.all<Noted>(
      `SELECT number, of, row_id, was FROM batch_changes WHERE batch_id = ? AND ${which}
       ORDER BY number DESC LIMIT ${AT_ONCE}`,
      id,
    );
    return rows.length > 0;
  });
  const changed = rows.filter(({ of, row_id, was }) => was && putBack(tx, of, row_id, was));
  const isLeft = (turn >= 0 && turn < IN_TURN.length - 1) || rows.length === AT_ONCE;
  const taken = JSON.stringify(rows.map(({ number }) => number));
  tx.run("DELETE FROM batch_changes WHERE number IN (SELECT value FROM json_each(?))", taken);
  if (!isLeft) tx.run("DELETE FROM batches WHERE id = ?", id);
  const idsBy = (wanted: typeof rows) =>
    new Map(
      [...Map.groupBy(wanted, ({ of }) => of)].map(([of, all]) => [
        of,
        [...new Set(all.map(({ row_id }) => row_id))],
      ]),
    );
  return {
    made: idsBy(rows.filter(({ was }) => !was)),
    changed: idsBy(changed),
    isLeft,
  };
}

/** Where nobody has changed it since; answers whether anything was. */
function putBack(tx: Tx, table: string, id: string, was: string): boolean {
  const columns = Object.keys(JSON.parse(was));
  const isAsLeft = (name: string) => `${name} IS ?1 ->> '$.${name}[1]'`;
  const put = columns.map(
    (name) => `${name} = iif(${isAsLeft(name)}, ?1 ->> '$.${name}[0]', ${name})`,
  );
  const sql = `UPDATE ${table} SET ${put.join(", ")}, updated_at = ?2
    WHERE id = ?3 AND (${columns.map(isAsLeft).join(" OR ")})`;
  return tx.run(sql, was, tx.now, id) > 0;
}
