/**
 * Finds the recipient of a workflow's message. A note for a colleague must never reach the customer whom it is about.
 */
import type { StepConfig } from "../../../domain/api/workflows.ts";
import { isEmailAddress } from "../../../domain/email-text.ts";
import { emailsIn } from "../../../domain/import/contacts.ts";
import { smsPhoneOf } from "../../../domain/phone.ts";
import { typedPhone } from "../../core/settings/country.ts";
import type { Channel } from "../../sending/suspended.ts";
import { contactOf, NO_CONTACT, type StepContext } from "./context.ts";

export interface Recipient {
  to: string;
  /** Null if the recipient isn't the run's contact. */
  contact_id: string | null;
  /** The address comes from the event or webhook that started the run, so a stranger may have chosen it. */
  isGiven?: boolean;
}

/** On a deal, `entity.phone` also means the contact's number. */
const CONTACT_PLACEHOLDER = {
  text: /^\{\{\s*((entity|contact)\.)?phone(_e164|_secondary)?\s*\}\}$/,
  email: /^\{\{\s*((entity|contact)\.)?email\s*\}\}$/,
};

type Written = Exclude<Channel, "call">;

/** True if the step writes to the run's contact, and not to somebody else. */
export function isToContact({ to = "" }: StepConfig, channel: Written): boolean {
  const typed = to.trim();
  return !typed || CONTACT_PLACEHOLDER[channel].test(typed);
}

/** Returns a sentence if there is no recipient. That is no failure of the workflow. */
export function recipientFor(context: StepContext, channel: Written): Recipient | string {
  const typed = (context.config.to ?? "").trim();
  const given = context.text("to");
  if (isToContact(context.config, channel)) return contactFor(context, channel, given);
  if (!given) return `Left out: there is nothing in ${typed} to send it to.`;
  // A typed address is checked later, so that a mistake fails the run and the user fixes it.
  const isFilled = typed.includes("{{");
  if (isFilled && channel === "text" && !typedPhone(context.tx, given)) {
    return `Left out: “${given.slice(0, 80)}” is no phone number.`;
  }
  if (isFilled && channel === "email" && !/@/.test(given)) {
    return `Left out: “${given.slice(0, 80)}” is no email address.`;
  }
  if (!/\{\{\s*trigger\./.test(typed)) return { to: given, contact_id: null };
  const [first = given] = channel === "email" ? emailsIn(given) : [];
  return { to: first, contact_id: null, isGiven: true };
}

function contactFor(
  context: StepContext,
  channel: "text" | "email",
  given: string,
): Recipient | string {
  const { tx, values } = context;
  const contact_id = contactOf(context);
  if (!contact_id && !given) return NO_CONTACT;
  if (channel === "text") {
    const to = typedPhone(tx, given || (smsPhoneOf(values.contact) ?? ""));
    return to ? { to, contact_id } : "Left out: this contact has no phone number for texts.";
  }
  const to = given || String(values.contact.email ?? "").trim();
  return isEmailAddress(to) ? { to, contact_id } : "Left out: this contact has no email address.";
}
