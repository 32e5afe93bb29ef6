/**
 * The fields that the editor offers in its lists, depending on what starts the workflow. Contacts have the lists in
 * `variables.ts`. Only these fields can be picked, but any other path can be typed.
 */
import type { EventKind } from "../events.ts";
import {
  CONDITION_FIELD_SUGGESTIONS,
  TRIGGER_CONTEXT_VARIABLES,
  TRIGGER_ENTITY_VARIABLES,
  type Variable,
} from "./variables.ts";

interface EventFields {
  /** Fields of the record, as it is when a step runs. Missing if the run is about a contact. */
  record?: Readonly<Record<string, string>>;
  /** Fields of the event itself. */
  payload?: Readonly<Record<string, string>>;
}

const BILLED = { number: "Number", customer_name: "Customer", total: "Amount", status: "Status" };

const FIELDS: Readonly<Record<string, EventFields>> = {
  company: {
    record: {
      name: "Name",
      industry: "Industry",
      website: "Website",
      city: "City",
      tags: "Tags",
    },
  },
  deal: {
    record: {
      title: "Title",
      stage_name: "Stage",
      pipeline_name: "Pipeline",
      amount: "Value",
      close_date: "Close date",
      "company.name": "Company name",
      tags: "Tags",
    },
  },
  task: { record: { title: "Title", due_at: "Due", location: "Location" } },
  note: { record: { body: "Note" } },
  sms: { payload: { body: "Text of the SMS" } },
  email: { payload: { subject: "Subject", preview: "Start of the email" } },
  call: { payload: { direction: "Direction", duration_seconds: "Length in seconds" } },
  // The transcription is made later.
  voicemail: { payload: { from_number: "Caller's number", duration_seconds: "Length in seconds" } },
  // Deals and companies can be tagged, too, so the contact's fields are offered as `contact.…`.
  tag: { record: {}, payload: { tag_name: "Tag" } },
  invoice: { record: { ...BILLED, balance: "Still owed", due_date: "Due date" } },
  payment: {
    record: { number: "Invoice number", customer_name: "Customer", balance: "Still owed" },
    payload: { amount: "Amount paid", method: "Method" },
  },
  quote: { record: { ...BILLED, valid_until: "Valid until" } },
  form: { payload: { form_name: "Form", source_campaign_name: "Campaign that led to the form" } },
  // A cancelled meeting has no record any more.
  meeting: {
    record: {},
    payload: {
      start_at: "Start of the meeting",
      meeting_type_name: "Meeting type",
      title: "Title",
      location: "Location",
    },
  },
  document: { record: { title: "Title", signer_names: "Signers", status: "Status" } },
} satisfies Record<Exclude<EventKind, "contact">, EventFields>;

/** Deleted records can't be read any more. */
const DELETED: EventFields = { record: {}, payload: { name: "Name" } };

function fieldsOf(event: string | null): EventFields {
  const [kind = "", what] = event?.split(".") ?? [];
  if (kind === "contact") return {};
  return what === "deleted" ? DELETED : (Object.hasOwn(FIELDS, kind) && FIELDS[kind]) || {};
}

const toVariables = (root: string, fields: EventFields["record"] = {}): Variable[] =>
  Object.entries(fields).map(([key, label]) => ({ key: `${root}.${key}`, label }));

/** `first_name` and so on also work for a contact's deal, but `status` would be that of an invoice. */
const CONTACT_VARIABLES = TRIGGER_ENTITY_VARIABLES.map(({ key, label }) => ({
  key: `contact.${key.replace(/^entity\./, "")}`,
  label,
}));

interface VariableGroup {
  title: string;
  variables: readonly Variable[];
}

/** Companies have several contacts, so their workflows are about none. */
const isAboutContact = (event: string | null): boolean => !event?.startsWith("company.");

/** `event` is null for a workflow that no event starts. */
export function offeredVariables(event: string | null): VariableGroup[] {
  const { record, payload } = fieldsOf(event);
  const context = [...toVariables("trigger.payload", payload), ...TRIGGER_CONTEXT_VARIABLES];
  const groups = record
    ? [
        { title: "Trigger entity", variables: toVariables("entity", record) },
        { title: "Contact", variables: isAboutContact(event) ? CONTACT_VARIABLES : [] },
      ]
    : [{ title: "Trigger entity", variables: TRIGGER_ENTITY_VARIABLES }];
  return [{ title: "Trigger context", variables: context }, ...groups];
}

export function offeredConditionFields(event: string | null): string[] {
  const { record, payload } = fieldsOf(event);
  const own = [...toVariables("entity", record), ...toVariables("trigger.payload", payload)];
  const others = record
    ? CONDITION_FIELD_SUGGESTIONS.map((field) => field.replace(/^entity\./, "contact."))
    : CONDITION_FIELD_SUGGESTIONS;
  return [
    ...own.map(({ key }) => key),
    ...others.filter((field) => isAboutContact(event) || !field.startsWith("contact.")),
  ];
}
