/** Whom a message of a workflow goes to. A note for a colleague must never end up with the customer whom it is about. */
import { isEmailAddress } from "../../../domain/email-text.ts";
import { emailsIn } from "../../../domain/import/contacts.ts";
import { smsPhoneOf } from "../../../domain/phone.ts";
import { typedPhone } from "../../ground/settings/country.ts";
import type { Channel } from "../../sending/suspended.ts";
import { type Acting, contactOf, NO_CONTACT } from "./acting.ts";

export interface Whom {
  to: string;
  /** Null for somebody else than the contact whom the run is about. */
  contact_id: string | null;
  /** The event or the post that started the run has given it, and so whoever caused that. */
  isGiven?: boolean;
}

/** Also on a deal, whose contact is meant then. */
const OWN = {
  text: /^\{\{\s*((entity|contact)\.)?phone(_e164|_secondary)?\s*\}\}$/,
  email: /^\{\{\s*((entity|contact)\.)?email\s*\}\}$/,
};

/** Answers why it goes to nobody, where that is so: that is no fault of the workflow's. */
export function whomFor(acting: Acting, channel: Exclude<Channel, "call">): Whom | string {
  const typed = (acting.config.to ?? "").trim();
  const given = acting.text("to");
  if (!typed || OWN[channel].test(typed)) return contactFor(acting, channel, given);
  if (!given) return `Left out: there is nothing in ${typed} to send it to.`;
  // What is written out in the step is the user's to mend.
  const isFilled = typed.includes("{{");
  if (isFilled && channel === "text" && !typedPhone(acting.tx, given)) {
    return `Left out: “${given.slice(0, 80)}” is no phone number.`;
  }
  if (isFilled && channel === "email" && !/@/.test(given)) {
    return `Left out: “${given.slice(0, 80)}” is no email address.`;
  }
  if (!/\{\{\s*trigger\./.test(typed)) return { to: given, contact_id: null };
  const [first = given] = channel === "email" ? emailsIn(given) : [];
  return { to: first, contact_id: null, isGiven: true };
}

function contactFor(acting: Acting, channel: "text" | "email", given: string): Whom | string {
  const { tx, values } = acting;
  const contact_id = contactOf(acting);
  if (!contact_id && !given) return NO_CONTACT;
  if (channel === "text") {
    const to = typedPhone(tx, given || (smsPhoneOf(values.contact) ?? ""));
    return to ? { to, contact_id } : "Left out: this contact has no phone number for texts.";
  }
  const to = given || String(values.contact.email ?? "").trim();
  return isEmailAddress(to) ? { to, contact_id } : "Left out: this contact has no email address.";
}
