/** The events that records give off, by which workflows and webhooks start, and what each tells. */
import type { Invoice } from "./api/billing/invoices.ts";
import type { InvoicePayment } from "./api/billing/payments.ts";
import type { Quote } from "./api/billing/quotes.ts";
import type { FormTold } from "./api/campaigns/forms.ts";
import type { CompanyRecord } from "./api/companies.ts";
import type { ContactRecord } from "./api/contacts.ts";
import type { DealRecord } from "./api/deals.ts";
import type { RequestSigner, SigningRequest } from "./api/documents.ts";
import type { CallRecord } from "./api/phone/calls.ts";
import type { Note, Task } from "./api/tasks.ts";
import type { SmsMessage } from "./api/texts.ts";
import type { MoneyValue } from "./money.ts";

/**
 * What each event tells: webhooks send it as it stands, and workflows read it. An area that gives off another event
 * adds its line.
 */
export interface EventPayloads {
  "contact.created": ContactRecord;
  "contact.updated": ContactRecord;
  "contact.deleted": Gone & { merged_into?: string };
  "contact.status_changed": ContactRecord & {
    from_status_id: string | null;
    to_status_id: string | null;
  };
  "company.created": CompanyRecord;
  "company.updated": CompanyRecord;
  "company.deleted": Gone;
  "deal.created": DealRecord;
  "deal.updated": DealRecord;
  "deal.deleted": Gone;
  "deal.stage_changed": DealRecord & StageMove;
  "deal.won": DealRecord;
  "deal.lost": DealRecord & { reason: string | null };
  "task.created": Task;
  "task.updated": Task;
  "task.completed": Task;
  "task.deleted": Gone;
  /** Webhooks are told that these were updated. Workflows aren't: who undoes a deletion of many must start none. */
  "contact.restored": ContactRecord;
  /** By a file, of which workflows and webhooks hear nothing. */
  "contact.imported": ContactRecord;
  "company.restored": CompanyRecord;
  "deal.restored": DealRecord;
  "note.created": Note;
  /** The provider has taken it. */
  "sms.sent": TextTold;
  "sms.received": TextTold;
  "sms.delivered": TextTold;
  "sms.failed": TextTold;
  "email.sent": EmailEvent;
  "email.received": EmailEvent;
  /** It is over, whether or not somebody answered. */
  "call.completed": CallRecord;
  /** With its recording; a transcript may follow. */
  "voicemail.received": CallRecord;
  "tag.applied": TagLink;
  "tag.removed": TagLink;
  "meeting.booked": MeetingTold;
  "meeting.rescheduled": MeetingTold;
  "meeting.cancelled": MeetingTold;
  "invoice.issued": Invoice;
  /** Nothing is owed any more. */
  "invoice.paid": Invoice;
  "invoice.voided": Invoice;
  "payment.recorded": PaymentTold;
  "quote.issued": Quote;
  "quote.accepted": Quote;
  "quote.declined": Quote;
  "form.submitted": FormTold;
  "document.sent": DocumentTold;
  /** By one signer, for the first time. */
  "document.viewed": DocumentTold & SignerTold;
  "document.signed": DocumentTold & SignerTold;
  /** Everybody has signed, and the signed copy is there. */
  "document.completed": DocumentTold;
  "document.declined": DocumentTold & SignerTold;
  "document.voided": DocumentTold;
}

/** What is told of a record that was deleted. */
export interface Gone extends RecordLinks {
  name: string;
}

interface RecordLinks {
  contact_id?: string | null;
  company_id?: string | null;
  deal_id?: string | null;
}

/** An e-mail that came in or went out, with the beginning of its text. */
export interface EmailEvent {
  id: string;
  account_id: string;
  thread_id: string;
  contact_id: string | null;
  from_address: string | null;
  from_name: string | null;
  to: string[];
  subject: string | null;
  preview: string;
  received_at: string;
}

export interface StageMove {
  to_stage: string;
  to_stage_id: string;
  to_stage_name: string;
  from_stage_id?: string;
  from_stage_name?: string;
  is_won: boolean;
  is_lost: boolean;
}

interface TextTold extends SmsMessage {
  contact_name: string | null;
}

/** A meeting that somebody booked, as it is from then on. */
interface MeetingTold extends Task {
  booking_id: string;
  meeting_type_id: string | null;
  meeting_type_name: string;
  start_at: string;
  cancelled_by?: "booker";
}

/** Money that came in: neither a refund nor a credit note. */
interface PaymentTold extends InvoicePayment {
  invoice_id: string;
  invoice_number: string | null;
  customer_name: string;
  contact_id: string | null;
  company_id: string | null;
  /** What is still owed. */
  balance: MoneyValue;
}

export interface DocumentTold extends SigningRequest {
  template_id: string | null;
  /** The first signer who is a contact; of what one signer did, that one. */
  contact_id: string | null;
}

interface SignerTold {
  signer: Pick<RequestSigner, "id" | "name" | "email" | "role_label" | "decline_reason">;
}

interface TagLink extends RecordLinks {
  tag_id: string;
  tag_name: string;
  /** What applied it, where that was no user. */
  source?: string;
}

export type RecordEvent = keyof EventPayloads;

type Concern = "record" | "text" | "email" | "call" | "tag" | "business" | "own";

/** What each is about, in the order in which they are offered. */
const CONCERNS: Record<RecordEvent, Concern> = {
  "contact.created": "record",
  "contact.updated": "record",
  "contact.deleted": "record",
  "contact.status_changed": "record",
  "company.created": "record",
  "company.updated": "record",
  "company.deleted": "record",
  "deal.created": "record",
  "deal.updated": "record",
  "deal.deleted": "record",
  "deal.stage_changed": "record",
  "deal.won": "record",
  "deal.lost": "record",
  "task.created": "record",
  "task.updated": "record",
  "task.completed": "record",
  "task.deleted": "record",
  "contact.restored": "own",
  "contact.imported": "own",
  "company.restored": "own",
  "deal.restored": "own",
  "note.created": "record",
  "sms.sent": "text",
  "sms.received": "text",
  "sms.delivered": "text",
  "sms.failed": "text",
  "email.sent": "email",
  "email.received": "email",
  "call.completed": "call",
  "voicemail.received": "call",
  "tag.applied": "tag",
  "tag.removed": "tag",
  "invoice.issued": "business",
  "invoice.paid": "business",
  "invoice.voided": "business",
  "payment.recorded": "business",
  "quote.issued": "business",
  "quote.accepted": "business",
  "quote.declined": "business",
  "form.submitted": "business",
  "meeting.booked": "business",
  "meeting.rescheduled": "business",
  "meeting.cancelled": "business",
  "document.sent": "business",
  "document.viewed": "business",
  "document.signed": "business",
  "document.completed": "business",
  "document.declined": "business",
  "document.voided": "business",
};

const eventsAbout = (...concerns: Concern[]): RecordEvent[] =>
  concerns.flatMap((concern) =>
    (Object.keys(CONCERNS) as RecordEvent[]).filter((name) => CONCERNS[name] === concern),
  );

/** In the order in which a workflow's trigger is picked. */
export const WORKFLOW_TRIGGER_EVENTS: readonly RecordEvent[] = eventsAbout(
  "record",
  "text",
  "email",
  "call",
  "tag",
  "business",
);

/** The same names in the order in which a webhook's events are ticked. */
export const WEBHOOK_EVENTS: readonly RecordEvent[] = eventsAbout(
  "record",
  "tag",
  "text",
  "call",
  "email",
  "business",
);

/** What an inbound webhook can do, in the order in which it is picked. */
export const INBOUND_WEBHOOK_ACTIONS = [
  "contact.create",
  "contact.update",
  "contact.find_or_create",
  "company.create",
  "company.find_or_create",
  "deal.create",
  "note.create",
  "task.create",
  "tag.apply",
  "tag.remove",
] as const;
