/**
 * Adds the opt-outs of imported contacts to the lists of addresses and numbers. A released migration uses this, so
 * never change it.
 */
import { randomUUID } from "node:crypto";
import type { Db } from "../../core/store/sqlite.ts";

const LISTS = {
  email: { of: "json_array(c.email)", table: "email_suppressions", column: "email" },
  sms: {
    of: "json_array(c.phone, c.phone_secondary)",
    table: "comm_optout_contacts",
    column: "phone_number",
  },
};

/** These lists still apply when a contact is deleted and created again. */
export function addToOptOutLists(db: Db): void {
  for (const [channel, { of, table, column }] of Object.entries(LISTS)) {
    const people = db.all<{ user_id: string; created_at: string; said: string }>(
      `SELECT u.user_id, u.created_at, lower(p.value) AS said FROM campaign_unsubscribes u
       JOIN contacts c ON c.id = u.contact_id JOIN json_each(${of}) p
       WHERE u.channel = ? AND u.deleted_at IS NULL AND p.value <> ''`,
      channel,
    );
    const listed = `SELECT lower(${column}) AS said FROM ${table} WHERE deleted_at IS NULL`;
    const listedAddresses = new Set(db.all<{ said: string }>(listed).map(({ said }) => said));
    for (const { user_id, created_at, said } of people) {
      if (listedAddresses.has(said)) continue;
      listedAddresses.add(said);
      db.run(
        `INSERT INTO ${table} (id, user_id, created_at, updated_at, ${column}, source)
         VALUES (?1, ?2, ?3, ?3, ?4, 'imported')`,
        randomUUID(),
        user_id,
        created_at,
        said,
      );
    }
  }
}
