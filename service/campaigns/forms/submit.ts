/** Turns a submitted form into a contact with tags, a note, a task and consents. */

import type { LeadFormField, SubmissionEvent } from "../../../domain/api/campaigns/forms.ts";
import { HOUR_MS } from "../../../domain/durations.ts";
import { foldText } from "../../../domain/text.ts";
import { contactOfGuest, existingStatus } from "../../calendar/guests.ts";
import { recordConsent } from "../../contacts/consent.ts";
import { contactById, fullName, updateContact } from "../../contacts/contacts.ts";
import { insert, type Tx } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { recordChange } from "../../core/store/change.ts";
import { newId } from "../../core/store/new-id.ts";
import { timeAfter } from "../../core/store/times.ts";
import { findOrCreateTag, linkTag } from "../../tags/tags.ts";
import { createNote } from "../../tasks/notes.ts";
import { createTask } from "../../tasks/tasks.ts";
import { findCampaign } from "../campaigns.ts";
import { type Answers, CHECKED, personIn } from "./answers.ts";
import type { StoredForm } from "./forms.ts";
import { nameParts } from "./name-fields.ts";

export function submit(
  outerTx: Tx,
  form: StoredForm,
  answers: Answers,
  campaignId: string | null,
): string {
  const tx = actingAs(outerTx, { kind: "guest", id: form.id, name: form.name });
  const person = personIn(form.fields, answers);
  const { id: contact_id, isNew } = contactOfGuest(tx, person, form.status_id);
  const status_id = existingStatus(tx, form.status_id);
  if (!isNew && status_id && form.status_existing) updateContact(tx, contact_id, { status_id });
  for (const name of form.tags) {
    linkTag(tx, "contacts", [contact_id], findOrCreateTag(tx, name).id, "applied", {
      source: "form",
    });
  }
  const campaign = campaignId ? findCampaign(tx, campaignId) : undefined;
  const name = person.name || person.email || person.phone || "Somebody";
  // Parents fill in forms for their children with their own address. Then the note keeps the child's name.
  const isThemselves = foldText(person.name) === foldText(fullName(contactById(tx, contact_id)));
  const nameFields = nameParts(form.fields);
  const notedFields = form.fields.filter(({ key }) => !(isThemselves && nameFields.has(key)));
  createNote(tx, {
    contact_id,
    body: noteOf(form.name, notedFields, answers, tx.now, campaign?.name),
  });
  if (form.create_task) {
    const due_at = timeAfter(tx.now, HOUR_MS);
    createTask(tx, {
      title: `Follow up with ${name}: ${form.name}`.slice(0, 300),
      due_at,
      contact_id,
    });
  }
  for (const field of form.fields) recordConsents(tx, contact_id, form, field, answers[field.key]);

  const id = newId();
  insert(tx, "form_submissions", {
    id,
    form_id: form.id,
    contact_id,
    contact_name: name,
    campaign_id: campaign?.id,
    data: JSON.stringify(answers),
  });
  const payload: SubmissionEvent = {
    id,
    form_id: form.id,
    form_name: form.name,
    contact_id,
    contact_name: fullName(contactById(tx, contact_id)) || name,
    email: person.email,
    phone: person.phone,
    is_new: isNew,
    created_at: tx.now,
    source_campaign_id: campaign?.id ?? null,
    source_campaign_name: campaign?.name ?? null,
    data: answers,
  };
  recordChange(tx, {
    entity: "contact",
    id: contact_id,
    action: "form_submitted",
    metadata: { contact_id, form_id: form.id, form_name: form.name, campaign_id: campaign?.id },
    event: "form.submitted",
    payload,
  });
  return id;
}

function recordConsents(
  tx: Tx,
  contactId: string,
  form: StoredForm,
  { type, consent, label }: LeadFormField,
  answer: string | undefined,
): void {
  if (type !== "checkbox" || !consent || answer !== CHECKED) return;
  for (const channel of consent === "both" ? (["email", "sms"] as const) : [consent]) {
    recordConsent(tx, contactId, channel, {
      given_at: tx.now,
      source: "form",
      form_name: form.name,
      wording: label,
    });
  }
}

/** The note has the answers for which the contact has no field, and the exact words and time of each consent. */
function noteOf(
  form: string,
  fields: LeadFormField[],
  answers: Answers,
  now: string,
  campaign?: string,
): string {
  const lines = fields.flatMap((field) => {
    const answer = answers[field.key];
    if (!answer) return [];
    const question = field.label || field.key;
    if (field.type !== "checkbox")
      return `${question}${question.endsWith("?") ? "" : ":"} ${answer}`;
    return `Agreed on ${now.slice(0, 16).replace("T", " at ")} UTC: “${field.label}”`;
  });
  const from = campaign ? [`From the campaign “${campaign}”`] : [];
  return [`Filled in “${form}”`, ...lines, ...from].join("\n");
}
