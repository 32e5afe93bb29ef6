/**
 * What a run follows from, as marks among its causes. Messages go out later, and what follows from that doesn't know why
 * they were written: so whatever a message or a call has led to keeps the mark.
 */
import { createHash } from "node:crypto";
import { emailsIn } from "../../domain/import/contacts.ts";
import { phoneKey } from "../../domain/phone.ts";
import type { Tx } from "../ground/store/account.ts";
import { ANYBODY, doorOf, GUEST } from "../ground/store/change.ts";
import { isStranger } from "../sending/strangers.ts";
import type { Beginning, Run } from "./runs.ts";

/** Beside it, who is at the other end: there may be a program that answers, too. */
const MESSAGE = "message";

export const isMessage = (event: string): boolean => /^(sms|email|call|voicemail)\./.test(event);

export function marksOf(tx: Tx, { triggered_by, payload }: Beginning): string[] {
  if (isMessage(triggered_by)) return [`${MESSAGE} ${markOf(tx, otherEnd(payload as Message))}`];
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

/** Causes travel on to other programs, which mustn't learn from them who has written. */
function markOf({ userId }: Tx, address: string): string {
  const key = address.includes("@") ? address.toLowerCase() : phoneKey(address);
  return createHash("sha256").update(`${userId} ${key}`).digest("base64url").slice(0, 12);
}

type Person = Record<string, unknown>;

/**
 * Whether a message of the run answers whoever wrote or called, or filled in a form: anybody can do that in a customer's
 * name. The user's own number may hear of each.
 */
export function goesBack(tx: Tx, { causes }: Run, person: Person, to: string): boolean {
  if (!causes.some((cause) => cause === GUEST || cause.startsWith(MESSAGE))) return false;
  const own = [person.phone, person.phone_secondary, person.email].filter(Boolean);
  const known = [...causes, ...own.map((one) => `${MESSAGE} ${markOf(tx, String(one))}`)];
  // Mails may go to several, and to "Ada <ada@example.com>".
  const all = to.includes("@") ? emailsIn(to) : [to];
  return all.some((one) => known.includes(`${MESSAGE} ${markOf(tx, one)}`));
}

/** Whether a stranger has caused it (`sending/strangers.ts`). */
export function isByStranger(tx: Tx, { causes }: Run, { id }: Person): boolean {
  const isByDoor = causes.some(
    (cause) => [GUEST, ANYBODY].includes(cause) || cause.startsWith(MESSAGE),
  );
  return id ? isStranger(tx, String(id), isByDoor) : isByDoor;
}
