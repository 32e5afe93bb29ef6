/**
 * Example records for a first look around. What the user has made use of stays when they are removed; of the rest no
 * trace is left, not even in the log.
 */
import { z } from "zod";
import { createCompany } from "../companies/companies.ts";
import { createContact } from "../contacts/contacts.ts";
import { createDeal } from "../deals/deals.ts";
import { partsOf } from "../records/lifecycle.ts";
import { readStored, store } from "../settings/stored.ts";
import type { Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { accountZone } from "../tasks/dates.ts";
import { createNote } from "../tasks/notes.ts";
import { createTask } from "../tasks/tasks.ts";

const KEY = "example_data";

const ids = z.array(z.string()).default([]);
const examples = z.object({
  made_at: z.string(),
  notes: ids,
  tasks: ids,
  deals: ids,
  contacts: ids,
  companies: ids,
  /** How many records went when they were removed; a repeated request gets the same answer. */
  removed: z.number().default(0),
});
type Examples = z.infer<typeof examples>;

interface ExampleTable {
  table: "notes" | "tasks" | "deals" | "contacts" | "companies";
  /** Names the record in others. */
  column?: string;
  referredBy?: string[];
}

/** In this order they are removed: none goes while something that stays refers to it. */
const TABLES: ExampleTable[] = [
  { table: "notes" },
  { table: "tasks" },
  {
    table: "deals",
    column: "deal_id",
    referredBy: ["notes", "tasks"],
  },
  {
    table: "contacts",
    column: "contact_id",
    referredBy: ["notes", "tasks", "deals", "sms_messages", "calls"],
  },
  {
    table: "companies",
    column: "company_id",
    referredBy: ["notes", "tasks", "deals", "contacts"],
  },
];

export function seedExamples(tx: Tx): void {
  if (exampleContacts(tx) > 0) return;
  const company = createCompany(tx, {
    name: "Harbor Street Bakery",
    industry: "Food and drink",
    city: "Portland",
    website: "https://harborstreet.example",
  });
  const [elena, theo, ...others] = [
    { first_name: "Elena", last_name: "Marsh", position: "Owner", company_id: company.id },
    { first_name: "Theo", last_name: "Lindqvist", position: "Photographer" },
    { first_name: "Amara", last_name: "Osei", position: "Architect" },
    { first_name: "Jonas", last_name: "Weber" },
  ].map((person, i) =>
    createContact(tx, {
      ...person,
      email: `${person.first_name.toLowerCase()}@example.com`,
      // Numbers that reach nobody.
      phone: `+1503555010${i + 1}`,
      city: "Portland",
      source: "Example data",
    }),
  );
  if (!elena || !theo) return;
  const deals = [
    {
      title: "Catering for the summer fair",
      value_cents: 180_000,
      contact_id: elena.id,
      company_id: company.id,
    },
    { title: "New portfolio website", value_cents: 320_000, contact_id: theo.id },
  ].map((deal) => createDeal(tx, deal));
  const task = createTask(tx, {
    title: "Call Elena about the summer fair",
    due_at: today(tx),
    contact_id: elena.id,
  });
  const note = createNote(tx, {
    contact_id: elena.id,
    body: "Best reached in the morning. Wants a quote for 80 people.",
  });

  const made = {
    made_at: tx.now,
    notes: [note.id],
    tasks: [task.id],
    deals: deals.map((deal) => deal.id),
    contacts: [elena, theo, ...others].map((contact) => contact.id),
    companies: [company.id],
  };
  store(tx, KEY, made);
  // Automations and webhooks are for real people.
  tx.run(
    "DELETE FROM events WHERE entity_id IN (SELECT value FROM json_each(?))",
    JSON.stringify(TABLES.flatMap(({ table }) => made[table])),
  );
}

/** How many example contacts are there that the user has not made use of. */
export function exampleContacts(db: Db): number {
  const made = readStored(db, KEY, examples);
  const contacts = TABLES.find(({ table }) => table === "contacts") as ExampleTable;
  return made?.contacts.filter((id) => isUnused(db, made, contacts, id)).length ?? 0;
}

/** Answers how many records went. */
export function removeExamples(tx: Tx): number {
  const made = readStored(tx, KEY, examples);
  if (!made || made.contacts.length === 0) return made?.removed ?? 0;
  let removed = 0;
  for (const one of TABLES) {
    const { table, column, referredBy = [] } = one;
    for (const id of made[table]) {
      const isReferredTo = referredBy.some((other) =>
        tx.get(`SELECT 1 FROM ${other} WHERE ${column} = ? AND deleted_at IS NULL`, id),
      );
      if (isReferredTo || !isUnused(tx, made, one, id)) continue;
      for (const part of partsOf(tx.tables, table))
        tx.run(`DELETE FROM ${part.table} WHERE ${part.column} = ?`, id);
      tx.run("DELETE FROM activity WHERE entity_id = ?", id);
      removed += tx.run(`DELETE FROM ${table} WHERE id = ?`, id);
    }
  }
  store(tx, KEY, { made_at: made.made_at, removed });
  return removed;
}

/** Nothing has happened to it, or with it, since it was made. */
function isUnused(db: Db, { made_at }: Examples, { table, column }: ExampleTable, id: string) {
  const about = column ? `OR json_extract(metadata, '$.${column}') = ?2` : "";
  const row = db.get(
    `SELECT 1 FROM ${table} WHERE id = ?2 AND deleted_at IS NULL AND updated_at <= ?1
       AND NOT EXISTS (SELECT 1 FROM activity WHERE occurred_at > ?1 AND (entity_id = ?2 ${about}))`,
    made_at,
    id,
  );
  return row !== undefined;
}

/** Without a time of day, which stands as midnight. So the home screen has something to tick off. */
function today(tx: Tx): string {
  const now = Temporal.Instant.from(tx.now).toZonedDateTimeISO(accountZone(tx));
  return new Date(now.startOfDay().epochMilliseconds).toISOString();
}
