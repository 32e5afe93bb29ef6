/** The events that records give off, by which workflows and webhooks start. */

const RECORD_EVENTS = [
  "contact.created",
  "contact.updated",
  "contact.deleted",
  "contact.status_changed",
  "company.created",
  "company.updated",
  "company.deleted",
  "deal.created",
  "deal.updated",
  "deal.deleted",
  "deal.stage_changed",
  "deal.won",
  "deal.lost",
  "task.created",
  "task.updated",
  "task.completed",
  "task.deleted",
  "note.created",
] as const;

const TEXT_EVENTS = ["sms.sent", "sms.received", "sms.delivered", "sms.failed"] as const;
const EMAIL_EVENTS = ["email.sent", "email.received"] as const;
const CALL_EVENTS = ["call.completed", "voicemail.received"] as const;
const TAG_EVENTS = ["tag.applied", "tag.removed"] as const;

const BUSINESS_EVENTS = [
  "invoice.issued",
  "invoice.paid",
  "invoice.voided",
  "payment.recorded",
  "quote.issued",
  "quote.accepted",
  "quote.declined",
  "form.submitted",
  "meeting.booked",
  "meeting.rescheduled",
  "meeting.cancelled",
  "document.sent",
  "document.viewed",
  "document.signed",
  "document.completed",
  "document.declined",
  "document.voided",
] as const;

/** In the order in which a workflow's trigger is picked. */
export const WORKFLOW_TRIGGER_EVENTS = [
  ...RECORD_EVENTS,
  ...TEXT_EVENTS,
  ...EMAIL_EVENTS,
  ...CALL_EVENTS,
  ...TAG_EVENTS,
  ...BUSINESS_EVENTS,
] as const;

/** The same names in the order in which a webhook's events are ticked. */
export const WEBHOOK_EVENTS = [
  ...RECORD_EVENTS,
  ...TAG_EVENTS,
  ...TEXT_EVENTS,
  ...CALL_EVENTS,
  ...EMAIL_EVENTS,
  ...BUSINESS_EVENTS,
] as const;

export type RecordEvent = (typeof WORKFLOW_TRIGGER_EVENTS)[number];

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
