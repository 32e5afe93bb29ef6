/** Describes entries of the activity log in one sentence each. */
import type { ActivityEntry } from "../../bridge/contract/tags.ts";
import { after, type Details } from "./activity-details.ts";
import { describeCampaignEvent } from "./campaign-activity.ts";

export type Activity = Pick<ActivityEntry, "entity_type" | "entity_id" | "action" | "metadata">;

export function describeActivity(entry: Activity): string {
  const { entity_type, action } = entry;
  const details = detailsOf(entry);
  if (action === "time_logged") return timeLogged(details);
  if (action === "tag_applied") return `Tag applied${tagPart(details)}`;
  if (action === "tag_removed") return `Tag removed${tagPart(details)}`;
  const campaign = describeCampaignEvent(action, details);
  if (campaign) return campaign;
  const { campaign_name, form_name, campaign_id } = details;
  if (action === "hot_lead")
    return `Hot lead — clicked a link in newsletter${after(" — ", campaign_name)}`;
  if (action === "form_submitted") {
    const from = campaign_id ? " (from a campaign email)" : "";
    return `Submitted a form${after(" — ", form_name)}${from}`;
  }
  return SENTENCES[`${entity_type}:${action}`]?.(details) ?? `${entity_type} ${action}`;
}

/** The page of the contact or campaign that an entry is about. */
export function activityPage(entry: Activity): string | null {
  const { entity_type, entity_id } = entry;
  if (entity_type === "campaign") return `/campaigns/${entity_id}`;
  const contactId = entity_type === "contact" ? entity_id : detailsOf(entry).contact_id;
  return contactId ? `/contacts/${contactId}` : null;
}

export function detailsOf({ metadata }: Activity): Details {
  try {
    return Object(JSON.parse(metadata || "{}"));
  } catch {
    return {};
  }
}

const named = (d: Details) => after(": ", d.name ?? d.title ?? d.tag_name);
const money = (d: Details, amount: unknown) =>
  amount ? ` · ${`${d.currency ?? ""} ${amount}`.trim()}` : "";
const numbered = (d: Details) => after(" ", d.number);
const onNumber = (d: Details) => after(" on ", d.number);
const quoted = (value: unknown) => `"${value}"`;
const titled = (d: Details, otherwise: string) => quoted(d.title ?? otherwise);
const days = (count: number) => `${count} ${count === 1 ? "day" : "days"}`;

function lasting(value: unknown): string {
  const seconds = Number(value);
  if (!(seconds > 0)) return "";
  return ` · ${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, "0")}`;
}

function startTime({ start_at }: Details, lead: string): string {
  if (!start_at) return "";
  const date = new Date(String(start_at));
  if (Number.isNaN(date.getTime())) return "";
  const shown = date.toLocaleString(undefined, {
    weekday: "short",
    month: "short",
    day: "numeric",
    hour: "numeric",
    minute: "2-digit",
  });
  return lead + shown;
}

function timeLogged({ duration_sec, description }: Details): string {
  const minutes = Math.max(0, Math.round((Number(duration_sec) || 0) / 60));
  const parts = [`${Math.floor(minutes / 60)}h`, `${minutes % 60}m`];
  const duration = parts.filter((part) => !/^0/.test(part)).join(" ") || "0m";
  return `Logged ${duration}${after(" — ", opening(description))}`;
}

function opening(written: unknown): string {
  const text = String(written ?? "").trim();
  return text.length > 60 ? `${text.slice(0, 59)}…` : text;
}

const AUTOMATIC = ["workflow", "cadence", "sequence", "inbound_webhook"];
const tagPart = (d: Details) =>
  after(": ", d.tag_name ?? d.tag) +
  (AUTOMATIC.includes(String(d.source)) ? " (automatically)" : "");

const failure = (d: Details) => after(" — ", d.reason) || after(" (", d.code, ")");

function reminderSent({ days_overdue }: Details): string {
  const overdue = Number(days_overdue) || 0;
  if (overdue > 0) return `Payment reminder sent · ${days(overdue)} overdue`;
  if (overdue < 0) return `Payment reminder sent · due in ${days(-overdue)}`;
  return "Payment reminder sent";
}

function edited({ field, before, after: now }: Details): string {
  if (!now) return `${field} ${quoted(before)} cleared, together with others`;
  return `${field} ${before ? `changed from ${quoted(before)}` : "set"} to ${quoted(now)}, together with others`;
}

const notSent =
  (what: string) =>
  (d: Details): string =>
    `${what}${after(" for ", d.number)} could not be sent${after(": ", d.error)}`;

function reminderStopped(d: Details): string {
  if (typeof d.note === "string" && d.note) return d.note;
  const failures = Number(d.failures) || "repeated";
  return `Payment reminders${after(" for ", d.number)} stopped after ${failures} failed sends. Fix the address or sending account, then send the invoice again to resume them.`;
}

const SENTENCES: Record<string, ((details: Details) => string) | undefined> = {
  "contact:created": (d) => `Contact created${named(d)}`,
  "contact:updated": (d) => `Contact updated${named(d)}`,
  "contact:edited_with_others": (d) => edited(d),
  "contact:deleted": (d) => `Contact deleted${named(d)}`,
  "contact:merged": (d) => `Merged${after(" with ", [d.merged].flat().join(", "))}`,
  "contact:restored": (d) => `Contact restored${named(d)}`,
  "company:created": (d) => `Company created${named(d)}`,
  "company:updated": (d) => `Company updated${named(d)}`,
  "company:deleted": (d) => `Company deleted${named(d)}`,
  "company:restored": (d) => `Company restored${named(d)}`,
  "deal:created": (d) => `Deal opened${named(d)}`,
  "deal:updated": (d) => `Deal updated${named(d)}`,
  "deal:stage_moved": (d) => `Deal moved${after(" → ", d.to_stage)}${named(d)}`,
  "deal:won": (d) => `Deal won${named(d)}`,
  "deal:lost": (d) => `Deal lost${named(d)}${after(" — ", opening(d.reason))}`,
  "deal:deleted": (d) => `Deal deleted${named(d)}`,
  "deal:restored": (d) => `Deal restored${named(d)}`,
  "task:booked": (d) => `Booked ${d.meeting_type_name || "a meeting"}${startTime(d, " for ")}`,
  "task:booking_cancelled": (d) =>
    `Cancelled ${meeting(d)}${startTime(d, " booked for ")}${d.cancelled_by === "booker" ? " — by them" : ""}`,
  "task:booking_rescheduled": (d) => `Moved ${meeting(d)}${startTime(d, " to ")}`,
  "task:created": (d) => `Task created${named(d)}`,
  "task:completed": (d) => `Task completed${named(d)}`,
  "task:deleted": (d) => `Task deleted${named(d)}`,
  "task:restored": (d) => `Task restored${named(d)}`,
  "note:created": () => "Note added",
  "note:deleted": () => "Note deleted",
  "contact:sms_opted_out": (d) =>
    `Opted out of texts — ${d.source === "stop_keyword" ? "replied STOP" : "added to the do-not-text list"}`,
  "contact:sms_opted_in": (d) =>
    `Opted back in to texts — ${d.source === "start_keyword" ? "replied START" : "removed from the do-not-text list"}`,
  "contact:email_delivery_failed": (d) =>
    `Email to ${d.email ?? "this contact"} was not delivered${failure(d)}`,
  "contact:auto_flagged_bounced": (d) =>
    `Tagged bounced — ${d.email ?? "the address"} does not exist${after(" (", d.reason || d.code, ")")}`,
  "sms:sent": (d) => `SMS sent${after(" to ", d.contact_name || d.to)}`,
  "sms:received": (d) => `SMS received${after(" from ", d.contact_name || d.from)}`,
  "email:sent": (d) => `Email sent${d.subject ? `: ${quoted(d.subject)}` : ""}`,
  "email:received": (d) => `Email received${d.subject ? `: ${quoted(d.subject)}` : ""}`,
  "tag:tag_added": (d) => `Tag added${named(d)}`,
  "tag:tag_removed": (d) => `Tag removed${named(d)}`,
  "call:placed": (d) => `Call placed${after(" to ", d.to ?? d.number)}${lasting(d.duration)}`,
  "call:received": (d) =>
    `Call received${after(" from ", d.from ?? d.number)}${lasting(d.duration)}`,
  "call:missed": (d) => `Missed call${after(" from ", d.from ?? d.number)}`,
  "invoice:invoice_issued": (d) => `Invoice issued${numbered(d)}${money(d, d.total)}`,
  "invoice:invoice_sent": (d) => `Invoice sent${numbered(d)}${after(" to ", d.sent_to)}`,
  "invoice:payment_recorded": (d) =>
    `Payment recorded${money(d, d.amount)}${onNumber(d)}${d.settled ? " — paid in full" : ""}`,
  "invoice:payment_reversed": (d) => `Payment reversed${money(d, d.amount)}${onNumber(d)}`,
  "invoice:credit_note_issued": (d) =>
    `Credit note${numbered(d)}${money(d, d.total)}${after(" on ", d.invoice_number)}`,
  "invoice:credit_note_sent": (d) => `Credit note${numbered(d)} sent${after(" to ", d.to)}`,
  "invoice:credit_note_voided": (d) => `Credit note${numbered(d)} voided`,
  "invoice:payment_refunded": (d) => `Payment refunded${money(d, d.amount)}${onNumber(d)}`,
  "invoice:payment_failed": (d) => `Payment failed${onNumber(d)}`,
  "invoice:invoice_voided": (d) => `Invoice voided${numbered(d)}`,
  "invoice:reminder_sent": reminderSent,
  "invoice:reminder_failed": notSent("Payment reminder"),
  "invoice:reminder_stopped": reminderStopped,
  "invoice:receipt_failed": notSent("Receipt"),
  "quote:quote_issued": (d) => `Quote issued${numbered(d)}${money(d, d.total)}`,
  "quote:quote_sent": (d) => `Quote sent${numbered(d)}${after(" to ", d.sent_to)}`,
  "quote:quote_accepted": (d) => `Quote accepted${numbered(d)}${after(" by ", d.accepted_by_name)}`,
  "quote:quote_declined": (d) => `Quote declined${numbered(d)}`,
  "quote:quote_converted": (d) => `Quote${numbered(d)} turned into an invoice`,
  "quote:quote_voided": (d) => `Quote voided${numbered(d)}`,
  "quote:receipt_failed": notSent("Receipt"),
  "document:document_sent": (d) =>
    `Sent ${titled(d, "a document")} to sign${after(" to ", d.signer_name)}`,
  "document:document_viewed": (d) => `${bySigner(d, "Opened")} ${titled(d, "a document")}`,
  "document:document_signed": (d) => `${bySigner(d, "Signed")} ${titled(d, "a document")}`,
  "document:document_completed": (d) => `${titled(d, "A document")} signed by everyone`,
  "document:document_declined": (d) =>
    `${bySigner(d, "Declined")} to sign ${titled(d, "a document")}`,
  "document:document_voided": (d) => `${titled(d, "A document")} cancelled`,
  "contact:ilvy_call": (d) => {
    const cents = Number(d.retail_cents);
    const price = cents > 0 ? ` · $${(cents / 100).toFixed(2)}` : "";
    return `Frontdesk called${lasting(d.duration_sec)}${price}`;
  },
};

function meeting({ meeting_type_name }: Details): string {
  return meeting_type_name ? `the ${meeting_type_name}` : "the meeting";
}

function bySigner({ signer_name }: Details, verb: string): string {
  return signer_name ? `${signer_name} ${verb.toLowerCase()}` : verb;
}
