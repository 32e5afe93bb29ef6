/**
 * What others than the page may do in an account: workflows, inbound webhooks and assistants. Each line is the function
 * that answers the page, too, behind the schema of its request, so that every door has the same checks and words:
 *
 *   account.write((tx) => act({ ...tx, by }, "deal.update", { stage_id }, dealId));
 *
 * Each door keeps the names of its own fields, and puts them into these.
 */
import { z } from "zod";
import { createCompany, updateCompany } from "./companies/companies.ts";
import { companyPatch, newCompany } from "./companies/fields.ts";
import { createContact, updateContact } from "./contacts/contacts.ts";
import { contactPatch, newContact } from "./contacts/fields.ts";
import { createDeal, updateDeal } from "./deals/deals.ts";
import { dealPatch, newDeal } from "./deals/fields.ts";
import { writeEmail } from "./email/write.ts";
import { check, name, text } from "./http/read.ts";
import { faulty } from "./refusal.ts";
import type { Tx } from "./store/account.ts";
import { findOrCreateTag, linkTag, type TagOwner } from "./tags/tags.ts";
import { newTask, taskPatch } from "./tasks/fields.ts";
import { createNote, newNote } from "./tasks/notes.ts";
import { createTask, updateTask } from "./tasks/tasks.ts";
import { writeText } from "./texts/composing.ts";

const id = text(100);
const tagged = z.object({
  record: z.enum(["contacts", "companies", "deals"]),
  record_id: id,
  tag_name: name(),
});
const toText = z.object({ to: text(100), body: text(1_530), contact_id: id.nullish() });
const toEmail = z.object({
  to: z
    .array(z.object({ email: z.email("is not an email address"), name: text(200).optional() }))
    .min(1),
  subject: name(500),
  body_text: text(200_000),
  body_html: text(2_000_000).nullish(),
  from_name: text(200).nullish(),
  contact_id: id.nullish(),
});

const ACTIONS = {
  "contact.create": action(newContact, createContact),
  "contact.update": change(contactPatch, (tx, id, { before: _, ...patch }) =>
    updateContact(tx, id, patch),
  ),
  "company.create": action(newCompany, createCompany),
  "company.update": change(companyPatch, (tx, id, { before: _, ...patch }) =>
    updateCompany(tx, id, patch),
  ),
  "deal.create": action(newDeal, createDeal),
  "deal.update": change(dealPatch, (tx, id, { before: _, ...patch }) => updateDeal(tx, id, patch)),
  "task.create": action(newTask, (tx, fields) => createTask(tx, fields)),
  "task.update": change(taskPatch, (tx, id, { before: _, ...patch }) => updateTask(tx, id, patch)),
  "note.create": action(newNote, createNote),
  "tag.apply": action(tagged, (tx, fields) => tag(tx, fields, "applied")),
  "tag.remove": action(tagged, (tx, fields) => tag(tx, fields, "removed")),
  "text.send": action(toText, (tx, fields) => writeText(tx, fields, tx.now)),
  "email.send": action(toEmail, (tx, fields) => writeEmail(tx, fields)),
};

export type Actions = typeof ACTIONS;
export type ActionName = keyof Actions;

/** Those that change a record need its id. */
export function act<Name extends ActionName>(
  tx: Tx,
  name: Name,
  fields: unknown,
  id?: string,
): ReturnType<Actions[Name]["run"]> {
  const { schema, run, changes } = ACTIONS[name] as Action;
  if (changes && !id) throw faulty("id", "is missing");
  return run(tx, check(schema, fields, "INVALID_BODY"), id) as ReturnType<Actions[Name]["run"]>;
}

/** What an action takes, for who describes it to others. */
export const schemaOf = (name: ActionName): z.ZodType => ACTIONS[name].schema;

interface Action<Fields = unknown, Made = unknown> {
  schema: z.ZodType;
  run(tx: Tx, fields: Fields, id?: string): Made;
  changes?: true;
}

function action<S extends z.ZodType, Made>(
  schema: S,
  run: (tx: Tx, fields: z.output<S>) => Made,
): Action<z.output<S>, Made> {
  return { schema, run };
}

function change<S extends z.ZodType, Made>(
  schema: S,
  run: (tx: Tx, id: string, patch: z.output<S>) => Made,
): Action<z.output<S>, Made> {
  return { schema, run: (tx, patch, id = "") => run(tx, id, patch), changes: true };
}

function tag(
  tx: Tx,
  { record, record_id, tag_name }: { record: TagOwner; record_id: string; tag_name: string },
  what: "applied" | "removed",
): void {
  const { id } = findOrCreateTag(tx, tag_name);
  linkTag(tx, record, [record_id], id, what, { source: tx.by?.name });
}
