/**
 * Finds the example records that the user hasn't changed yet. Messages aren't sent to these people, and the amounts
 * don't count.
 */
import { z } from "zod";
import { readSetting } from "../core/settings/stored.ts";
import type { Db } from "../core/store/sqlite.ts";

const ids = z.array(z.string()).default([]);

export const EXAMPLES = {
  key: "example_data",
  schema: z.object({
    made_at: z.string(),
    notes: ids,
    tasks: ids,
    deals: ids,
    contacts: ids,
    companies: ids,
    /** Contacts that stayed when the other examples were removed, because the user has used them. */
    stayed: ids,
    /** How many records were removed. A repeated request returns the same number. */
    removed: z.number().default(0),
  }),
};

/** Emails to these contacts would bounce, which harms the reputation of the sender. */
export const uneditedPeople = (db: Db): Set<string> => uneditedExamples(db, "contacts");

export function uneditedExamples(db: Db, table: "contacts" | "deals"): Set<string> {
  const made = readSetting(db, EXAMPLES.key, EXAMPLES.schema);
  if (!made) return new Set();
  const ids = table === "contacts" ? [...made.contacts, ...made.stayed] : made.deals;
  if (ids.length === 0) return new Set();
  const rows = db.all<{ id: string }>(
    `SELECT id FROM ${table} WHERE id IN (SELECT value FROM json_each(?)) AND updated_at <= ?`,
    JSON.stringify(ids),
    made.made_at,
  );
  return new Set(rows.map(({ id }) => id));
}
