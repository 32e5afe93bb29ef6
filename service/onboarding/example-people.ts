/** Which records are examples, and which of them nobody has made real yet: no message arrives there, no amount counts. */
import { z } from "zod";
import { readSetting } from "../ground/settings/stored.ts";
import type { Db } from "../ground/store/sqlite.ts";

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
    /** People who stayed when the others were removed, since the user has done something with them. */
    stayed: ids,
    /** How many records went when they were removed; a repeated request gets the same answer. */
    removed: z.number().default(0),
  }),
};

/** The ids of example contacts that nobody has edited. Mails to them bounce, which costs their sender its standing. */
export const examplePeople = (db: Db): Set<string> => uneditedExamples(db, "contacts");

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
