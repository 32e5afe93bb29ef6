/**
 * Actions that workflows, inbound webhooks and assistants can do in an account. Each one calls the function that serves
 * the page's requests too, with the same schema, so that all have the same checks and messages:
 *
 *   account.write((tx) => act(actingAs(tx, by), "deal.update", { stage_id }, dealId));
 *
 * Assistants see the actions with these descriptions and fields. Workflows and webhooks have field names of their own,
 * and convert them.
 */
import { z } from "zod";
import type { ContactFields } from "../domain/api/contacts.ts";
import { cardProblem } from "./billing/cards/payable.ts";
import { creditNoteById, issueCreditNote, toCreditNote } from "./billing/credit-notes.ts";
import { createInvoice, issueInvoice, loadInvoice, updateInvoice } from "./billing/invoices.ts";
import { createQuote, issueQuote, loadQuote, updateQuote } from "./billing/quotes/quotes.ts";
import { creditBody, date, invoiceBody, quoteBody } from "./billing/request-schemas.ts";
import { updateTaskUnlessForeign } from "./calendar/outside/foreign-meetings.ts";
import { createCompany, updateCompany } from "./companies/companies.ts";
import { companyPatch, newCompany } from "./companies/fields.ts";
import { createContact, updateContact } from "./contacts/contacts.ts";
import { contactPatch, newContact } from "./contacts/fields.ts";
import { check, emailAddress, name, text } from "./core/http/read.ts";
import { refuse, refuseField } from "./core/refusal.ts";
import type { Tx } from "./core/store/account.ts";
import { withoutEvents } from "./core/store/acting.ts";
import { createDeal, updateDeal } from "./deals/deals.ts";
import { dealPatch, newDeal } from "./deals/fields.ts";
import { writeEmail } from "./email/write.ts";
import { findOrCreateTag, linkTag, tagNamed } from "./tags/tags.ts";
import { newTask, taskPatch } from "./tasks/fields.ts";
import { createNote, newNote } from "./tasks/notes.ts";
import { createTask } from "./tasks/tasks.ts";
import { writeText } from "./texts/composing.ts";

const id = text(100);
const MAX_TAGGED = 500;
const MAX_RECIPIENTS = 50;

const tagBody = z.object({
  record: z.enum(["contacts", "companies", "deals"]),
  record_ids: z.array(id).min(1).max(MAX_TAGGED, `holds more than ${MAX_TAGGED} records`),
  tag_name: name(),
});
/** Workflows add what their messages are about. */
export const textToSend = z.object({ to: text(100), body: text(1_530), contact_id: id.nullish() });
export const emailToSend = z.object({
  to: z
    .array(z.object({ email: emailAddress, name: text(200).optional() }))
    .min(1)
    .max(MAX_RECIPIENTS, `holds more than ${MAX_RECIPIENTS} people`),
  subject: name(500),
  body_text: text(200_000),
  body_html: text(2_000_000).nullish(),
  from_name: text(200).nullish(),
  contact_id: id.nullish(),
});

const DRAFT_NOTE =
  "Nobody gets it before it is issued and then sent. Amounts are decimal text, and tax_ids name taxes of the same document by their ids, such as t1.";
const ISSUED_NOTE =
  "It gets its number and can't change any more. Ask the user first. Its customer doesn't get it before it is sent.";

const ACTIONS = {
  "contact.create": action(
    "Adds a contact. Look first whether they are there.",
    newContact,
    (tx, fields) => createContact(tx, requireContactData(fields)),
  ),
  "contact.update": updateAction("Changes a contact.", contactPatch, updateContact),
  "company.create": action("Adds a company.", newCompany, createCompany),
  "company.update": updateAction("Changes a company.", companyPatch, updateCompany),
  "deal.create": action("Adds a deal; its value is in cents.", newDeal, createDeal),
  "deal.update": updateAction(
    "Changes a deal, or moves it to another stage.",
    dealPatch,
    updateDeal,
  ),
  "task.create": action("Adds a task, an event or a meeting.", newTask, createTask),
  "task.update": updateAction(
    "Changes a task; is_done ticks it off.",
    taskPatch,
    updateTaskUnlessForeign,
  ),
  "note.create": action("Adds a note to a contact, a company or a deal.", newNote, createNote),
  "tag.apply": action(`Puts a tag on up to ${MAX_TAGGED} records.`, tagBody, (tx, fields) =>
    changeTag(tx, fields, "applied"),
  ),
  "tag.remove": action(`Takes a tag off up to ${MAX_TAGGED} records.`, tagBody, (tx, fields) =>
    changeTag(tx, fields, "removed"),
  ),
  "text.send": irreversible(
    action("Sends a text from the user's number.", textToSend, (tx, fields) =>
      writeText(tx, fields, tx.now),
    ),
  ),
  "email.send": irreversible(
    action(
      `Sends an email from the user's mailbox to ${MAX_RECIPIENTS} people at most.`,
      emailToSend,
      writeEmail,
    ),
  ),
  "invoice.create": action(`Drafts an invoice. ${DRAFT_NOTE}`, invoiceBody, (tx, body) =>
    loadInvoice(tx, createInvoice(tx, body)),
  ),
  "invoice.update": recordAction(
    `Writes a drafted invoice anew. ${DRAFT_NOTE}`,
    invoiceBody,
    (tx, id, body) => {
      updateInvoice(tx, id, body);
      return loadInvoice(tx, id);
    },
  ),
  "invoice.issue": recordAction(
    `Issues a drafted invoice. It keeps its date unless another one is given. ${ISSUED_NOTE}`,
    z.object({ issue_date: date.optional() }),
    (tx, id, given) => {
      issueInvoice(tx, id, given);
      return loadInvoice(tx, id);
    },
  ),
  "quote.create": action(`Drafts a quote. ${DRAFT_NOTE}`, quoteBody, (tx, body) =>
    loadQuote(tx, createQuote(tx, body)),
  ),
  "quote.update": recordAction(
    `Writes a drafted quote anew. ${DRAFT_NOTE}`,
    quoteBody,
    (tx, id, body) => {
      updateQuote(tx, id, body);
      return loadQuote(tx, id);
    },
  ),
  "quote.issue": recordAction(`Issues a drafted quote. ${ISSUED_NOTE}`, z.object({}), (tx, id) => {
    issueQuote(tx, id, cardProblem);
    return loadQuote(tx, id);
  }),
  "credit_note.create": irreversible(
    recordAction(
      "Issues a credit note on the invoice with this id, which lowers what its customer owes. They don't get it before it is sent.",
      creditBody,
      (tx, id, body) => toCreditNote(creditNoteById(tx, issueCreditNote(tx, id, body))),
    ),
  ),
};

/** Refuses contacts without any contact data, because nobody would ever find them again. */
function requireContactData<Fields extends ContactFields>(fields: Fields): Fields {
  const { first_name, last_name, email, phone } = fields;
  if ([first_name, last_name, email, phone].some((value) => value?.trim())) return fields;
  throw refuse("INVALID_BODY", "A contact needs a name, an email address or a phone number.");
}

export type Actions = typeof ACTIONS;
export type ActionName = keyof Actions;

export const ACTION_NAMES = Object.keys(ACTIONS) as ActionName[];

/** `id` is required for actions that change a record. */
export function act<Name extends ActionName>(
  tx: Tx,
  name: Name,
  fields: unknown,
  id?: string,
): ReturnType<Actions[Name]["run"]> {
  const { takes, run, changes } = ACTIONS[name] as Action;
  if (changes && !id) throw refuseField("id", "is missing");
  return run(tx, check(takes, fields, "INVALID_BODY"), id) as ReturnType<Actions[Name]["run"]>;
}

export const describeAction = (name: ActionName): Omit<Action, "run"> => ACTIONS[name];

interface Action<Fields = unknown, Made = unknown> {
  what: string;
  takes: z.ZodObject;
  run(tx: Tx, fields: Fields, id?: string): Made;
  /** True if the action needs the id of an existing record. */
  changes?: true;
  /** True if the action contacts people or creates money claims, so that it can't be undone. */
  sends?: true;
}

function action<S extends z.ZodType, Made>(
  what: string,
  schema: S,
  run: (tx: Tx, fields: z.output<S>) => Made,
): Action<z.output<S>, Made> {
  return { what, takes: objectOf(schema), run: (tx, fields) => run(tx, fields) };
}

function recordAction<S extends z.ZodType, Made>(
  what: string,
  schema: S,
  run: (tx: Tx, id: string, fields: z.output<S>) => Made,
): Action<z.output<S>, Made> {
  const takes = objectOf(schema);
  return { what, takes, run: (tx, fields, id = "") => run(tx, id, fields), changes: true };
}

function updateAction<S extends z.ZodType, Made>(
  what: string,
  schema: S,
  run: (tx: Tx, id: string, patch: Omit<z.output<S>, "before">) => Made,
): Action<z.output<S>, Made> {
  // Only pages know with which values a user began.
  const { before: _, ...shape } = objectOf(schema).shape;
  const told = `${what} Only what is given changes; null clears a field.`;
  return { ...recordAction(told, schema, run), takes: z.object(shape) };
}

function irreversible<Fields, Made>(action: Action<Fields, Made>): Action<Fields, Made> {
  return { ...action, sends: true };
}

/** Some areas export only the output type of their schemas. */
function objectOf(schema: z.ZodType): z.ZodObject {
  return schema as z.ZodObject;
}

function changeTag(
  tx: Tx,
  { record, record_ids, tag_name }: z.output<typeof tagBody>,
  what: "applied" | "removed",
): void {
  const { id } =
    what === "applied" ? findOrCreateTag(tx, tag_name) : (tagNamed(tx, tag_name) ?? {});
  if (!id) return;
  const isBulk = record_ids.length > 1;
  linkTag(isBulk ? withoutEvents(tx) : tx, record, record_ids, id, what, {
    source: tx.by?.name,
  });
}
