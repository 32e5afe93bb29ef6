/** The events of records. They start workflows, and webhooks send them. */
import type { Invoice } from "./api/billing/invoices.ts";
import type { InvoicePayment } from "./api/billing/payments.ts";
import type { Quote } from "./api/billing/quotes.ts";
import type { SubmissionEvent } from "./api/campaigns/forms.ts";
import type { CompanyRecord } from "./api/companies.ts";
import type { ContactRecord } from "./api/contacts.ts";
import type { DealRecord } from "./api/deals.ts";
import type { RequestSigner, SigningRequest } from "./api/documents.ts";
import type { CallRecord } from "./api/phone/calls.ts";
import type { Note, Task } from "./api/tasks.ts";
import type { SmsMessage } from "./api/texts.ts";
import type { MoneyValue } from "./money.ts";

/** The data of each event. Webhooks send it unchanged, and workflows read it. */
export interface EventPayloads {
  "contact.created": ContactRecord;
  "contact.updated": ContactRecord;
  "contact.deleted": DeletionEvent & { merged_into?: string };
  "contact.status_changed": ContactRecord & {
    from_status_id: string | null;
    to_status_id: string | null;
  };
  "company.created": CompanyRecord;
  "company.updated": CompanyRecord;
  "company.deleted": DeletionEvent;
  "deal.created": DealRecord;
  "deal.updated": DealRecord;
  "deal.deleted": DeletionEvent;
  "deal.stage_changed": DealRecord & StageMove;
  "deal.won": DealRecord;
  "deal.lost": DealRecord & { reason: string | null };
  "task.created": Task;
  "task.updated": Task;
  "task.completed": Task;
  "task.deleted": DeletionEvent;
  /** Webhooks send these as updates. Workflows ignore them, so that undoing a large deletion starts none. */
  "contact.restored": ContactRecord;
  /** Workflows and webhooks ignore contacts that come from a file. */
  "contact.imported": ContactRecord;
  "company.restored": CompanyRecord;
  "deal.restored": DealRecord;
  "note.created": Note;
  /** The provider has accepted the text. */
  "sms.sent": TextEvent;
  "sms.received": TextEvent;
  "sms.delivered": TextEvent;
  "sms.failed": TextEvent;
  "email.sent": EmailEvent;
  "email.received": EmailEvent;
  /** The call has ended, whether or not somebody answered. */
  "call.completed": CallRecord;
  /** The recording is ready. The transcription may follow later. */
  "voicemail.received": CallRecord;
  "tag.applied": TagEvent;
  "tag.removed": TagEvent;
  "meeting.booked": MeetingEvent;
  "meeting.rescheduled": MeetingEvent;
  "meeting.cancelled": MeetingEvent;
  "invoice.issued": Invoice;
  /** The whole balance is paid. */
  "invoice.paid": Invoice;
  "invoice.voided": Invoice;
  "payment.recorded": PaymentEvent;
  "quote.issued": Quote;
  "quote.accepted": Quote;
  "quote.declined": Quote;
  "form.submitted": SubmissionEvent;
  "document.sent": DocumentEvent;
  /** A signer has opened the document for the first time. */
  "document.viewed": DocumentEvent & SignerEvent;
  "document.signed": DocumentEvent & SignerEvent;
  /** Everybody has signed, and the signed copy exists. */
  "document.completed": DocumentEvent;
  "document.declined": DocumentEvent & SignerEvent;
  "document.voided": DocumentEvent;
}

/** The data of a deleted record. */
export interface DeletionEvent extends RecordLinks {
  name: string;
}

interface RecordLinks {
  contact_id?: string | null;
  company_id?: string | null;
  deal_id?: string | null;
}

/** An email that was sent or received, with the start of its text. */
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

interface TextEvent extends SmsMessage {
  contact_name: string | null;
}

/** A booked meeting, as it is after the event. */
interface MeetingEvent extends Task {
  booking_id: string;
  meeting_type_id: string | null;
  meeting_type_name: string;
  start_at: string;
  cancelled_by?: "booker";
}

/** A payment that was received, but no refund or credit note. */
interface PaymentEvent extends InvoicePayment {
  invoice_id: string;
  invoice_number: string | null;
  customer_name: string;
  contact_id: string | null;
  company_id: string | null;
  balance: MoneyValue;
}

export interface DocumentEvent extends SigningRequest {
  template_id: string | null;
  /** The first signer who is a contact. In events about one signer, that signer. */
  contact_id: string | null;
}

interface SignerEvent {
  signer: Pick<RequestSigner, "id" | "name" | "email" | "role_label" | "decline_reason">;
}

interface TagEvent extends RecordLinks {
  tag_id: string;
  tag_name: string;
  /** What has applied the tag, if no user did. */
  source?: string;
}

export type RecordEvent = keyof EventPayloads;

type KindIn<Event> = Event extends `${infer Kind}.${string}` ? Kind : never;
/** The first part of an event's name. */
export type EventKind = KindIn<RecordEvent>;

type Topic = "record" | "text" | "email" | "call" | "tag" | "business" | "own";

/** The topic of each event. The menus list the events in this order. */
const TOPICS: Record<RecordEvent, Topic> = {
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

const eventsAbout = (...concerns: Topic[]): RecordEvent[] =>
  concerns.flatMap((concern) =>
    (Object.keys(TOPICS) as RecordEvent[]).filter((name) => TOPICS[name] === concern),
  );

/** In the order of the menu for a workflow's trigger. */
export const WORKFLOW_TRIGGER_EVENTS: readonly RecordEvent[] = eventsAbout(
  "record",
  "text",
  "email",
  "call",
  "tag",
  "business",
);

/** The same events in the order of the list for webhooks. */
export const WEBHOOK_EVENTS: readonly RecordEvent[] = eventsAbout(
  "record",
  "tag",
  "text",
  "call",
  "email",
  "business",
);

/** Webhooks send these as updates. */
export const RESTORED_EVENTS: readonly RecordEvent[] = eventsAbout("own").filter((name) =>
  name.endsWith(".restored"),
);

/** The actions of inbound webhooks, in the order of the menu. */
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
