/**
 * Marks among the causes of a run who wrote, called or posted, because later events don't know why a message was
 * written.
 */
import { createHash } from "node:crypto";
import type { EmailEvent } from "../../domain/events.ts";
import { emailsIn } from "../../domain/import/contacts.ts";
import { phoneKey } from "../../domain/phone.ts";
import type { Tx } from "../core/store/account.ts";
import { ANYBODY, doorOf, GUEST } from "../core/store/change.ts";
import { isStranger } from "../sending/strangers.ts";
import type { Run, RunStart } from "./runs.ts";

/** Followed by a hash of the address at the other end, because a program may answer there, too. */
const MESSAGE = "message";

export const isMessage = (event: string): boolean => /^(sms|email|call|voicemail)\./.test(event);

export function markSender(tx: Tx, { triggered_by, payload }: RunStart): string[] {
  if (isMessage(triggered_by))
    return [`${MESSAGE} ${hashAddress(tx, otherEnd(payload as Message))}`];
  return triggered_by === "webhook" ? doorOf(tx) : [];
}

interface Message {
  direction?: "inbound" | "outbound";
  from_number?: string | null;
  to_number?: string | null;
  from_address?: string | null;
}

const otherEnd = ({ direction, from_number, to_number, from_address }: Message): string =>
  (direction === "outbound" ? to_number : (from_number ?? from_address)) ?? "";

/** Hashed, because causes are sent to other programs, which must not learn who has written. */
function hashAddress({ userId }: Tx, address: string): string {
  const key = address.includes("@") ? address.toLowerCase() : phoneKey(address);
  return createHash("sha256").update(`${userId} ${key}`).digest("base64url").slice(0, 12);
}

type Person = Record<string, unknown>;

/**
 * Returns whether a message of the run goes to the person who caused it. Anybody can write or fill in a form in a
 * customer's name, so these answers are limited.
 */
export function answersSender(tx: Tx, { causes }: Run, person: Person, to: string): boolean {
  if (!causes.some((cause) => cause === GUEST || cause.startsWith(MESSAGE))) return false;
  const addresses = [person.phone, person.phone_secondary, person.email].filter(Boolean);
  const answered = [
    ...causes,
    ...addresses.map((address) => `${MESSAGE} ${hashAddress(tx, String(address))}`),
  ];
  // An email may have several recipients, also written like "Ada <ada@example.com>".
  const recipients = to.includes("@") ? emailsIn(to) : [to];
  return recipients.some((address) => answered.includes(`${MESSAGE} ${hashAddress(tx, address)}`));
}

/** Returns whether an email started the run that a program has written, such as "I am away until Monday". */
export const startedByAutomaticEmail = (tx: Tx, { triggered_by, payload }: Run): boolean =>
  triggered_by === "email.received" &&
  tx.get(
    "SELECT 1 FROM email_messages WHERE id = ? AND is_automatic",
    (payload as EmailEvent).id,
  ) !== undefined;

export function isByStranger(tx: Tx, { causes }: Run, { id }: Person): boolean {
  const hasPublicCause = causes.some(
    (cause) => [GUEST, ANYBODY].includes(cause) || cause.startsWith(MESSAGE),
  );
  return id ? isStranger(tx, String(id), hasPublicCause) : hasPublicCause;
}
