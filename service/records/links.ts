/** Ids by which one record names another. */
import { faulty } from "../http/refusal.ts";
import type { Db } from "../store/sqlite.ts";

const LINKS = {
  contact_id: "contacts",
  company_id: "companies",
  deal_id: "deals",
  status_id: "contact_statuses",
  preferred_twilio_number_id: "twilio_numbers",
};

export type Links = { [K in keyof typeof LINKS]?: string | null };

/** Refuses the id of a record that isn't there, or is another account's. */
export function checkLinks(db: Db, fields: Links): void {
  for (const [field, table] of Object.entries(LINKS)) {
    const id = fields[field as keyof Links];
    if (id && !db.get(`SELECT id FROM ${table} WHERE id = ? AND deleted_at IS NULL`, id)) {
      throw faulty(field, "names no record of this account");
    }
  }
}

/**
 * The tables in which a column names a record, such as "contact_id". Read from the schema, so that a merge or a purge
 * forgets no table that another area brings.
 */
export function tablesWith(db: Db, column: string): { table: string; required: boolean }[] {
  return db
    .all<{ name: string; notnull: number }>(
      `SELECT t.name, c."notnull" FROM sqlite_schema t JOIN pragma_table_info(t.name) c
       WHERE t.type = 'table' AND c.name = ?`,
      column,
    )
    .map(({ name, notnull }) => ({ table: name, required: notnull === 1 }));
}
