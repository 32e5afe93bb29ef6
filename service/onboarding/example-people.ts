/** Which records are examples, and whom of them nobody has made a real person yet: no message arrives there. */
import { z } from "zod";
import { readStored } from "../ground/settings/stored.ts";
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
    /** How many records went when they were removed; a repeated request gets the same answer. */
    removed: z.number().default(0),
  }),
};

/** The ids of example contacts that nobody has edited. Mails to them bounce, which costs their sender its standing. */
export function examplePeople(db: Db): Set<string> {
  const made = readStored(db, EXAMPLES.key, EXAMPLES.schema);
  if (!made || made.contacts.length === 0) return new Set();
  const rows = db.all<{ id: string }>(
    "SELECT id FROM contacts WHERE id IN (SELECT value FROM json_each(?)) AND updated_at <= ?",
    JSON.stringify(made.contacts),
    made.made_at,
  );
  return new Set(rows.map(({ id }) => id));
}
