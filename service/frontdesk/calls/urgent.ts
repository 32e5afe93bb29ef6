/** Notifies the owner of an urgent call at once, by email and by a text to their cell phone. */
import { formatPhone } from "../../../domain/phone.ts";
import { systemMailServer } from "../../core/mail/mail.ts";
import { emailOwner } from "../../core/mail/owner-mail.ts";
import { Refusal } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { accountZone } from "../../core/settings/zone.ts";
import type { Tx } from "../../core/store/account.ts";
import { actingAs } from "../../core/store/acting.ts";
import { count } from "../../core/store/counts.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { callSettings } from "../../phone/calls/settings.ts";
import { senderProblem, writeText } from "../../texts/composing.ts";
import { fallbackPhone } from "../brief/brief.ts";
import { callsWhere, type StoredCall } from "./rows.ts";

const cellNumber = (db: Db): string | undefined =>
  senderProblem(db) === null
    ? (fallbackPhone(db) ?? callSettings(db).mobile_fallback_number ?? undefined)
    : undefined;

/** Returns whether callers can be promised a call back within the hour. The user's own computer may be off. */
export const isOwnerReached = (service: Service, db: Db): boolean =>
  !service.ownComputer && (systemMailServer(service) !== undefined || cellNumber(db) !== undefined);

export function urgentHint(service: Service, db: Db): string {
  const ways = [
    ...(systemMailServer(service) ? ["a mail"] : []),
    ...(cellNumber(db) ? ["a text"] : []),
  ];
  const way =
    ways.length > 0
      ? `You get ${ways.join(" and ")} at once.`
      : "Add your cell below to get a text.";
  if (isOwnerReached(service, db)) return way;
  return service.ownComputer
    ? `${way} She promises callers no time, since this computer may be off.`
    : `${way} Until then she promises callers no time.`;
}

/** Messages to the owner in an hour. Anyone can call again and again, and say that it is urgent. */
const MAX_PER_HOUR = 10;
/** Fewer, so that one caller doesn't use up the messages about others. */
const MAX_PER_CALLER = 3;

export function notifyOwner(tx: Tx, { id }: StoredCall): void {
  const [call] = callsWhere(tx, "a.id = ?", id);
  if (!call) return;
  const hour = tx.now.slice(0, 13);
  if (count(tx, `urgent call ${call.to_e164}`, hour) > MAX_PER_CALLER) return;
  if (count(tx, "urgent call", hour) > MAX_PER_HOUR) return;
  const number = call.to_e164 ? formatPhone(call.to_e164) : "a hidden number";
  const who = call.contact_name ? `${call.contact_name}, ${number}` : number;
  const time = new Intl.DateTimeFormat("en-US", {
    weekday: "long",
    hour: "numeric",
    minute: "2-digit",
    timeZone: accountZone(tx),
  }).format(new Date(call.started_at));
  const about = [call.summary_text, call.summary_next_steps].filter((text) => text !== null);
  emailOwner(tx, {
    subject: `Urgent call from ${who}`,
    text: [`Ilvy took an urgent call from ${who} on ${time}. Please call back.`, ...about],
  });
  const to = cellNumber(tx);
  if (!to) return;
  const by = { kind: "schedule", id: "urgent", name: "Frontdesk" } as const;
  const body = `Urgent call from ${who}, ${time}. Please call back. ${about.join(" ")}`;
  try {
    writeText(actingAs(tx, by), { to, body: body.slice(0, MAX_LENGTH).trim() }, tx.now);
  } catch (error) {
    // An owner who has opted out of texts still gets the email.
    if (!(error instanceof Refusal)) throw error;
    console.warn("[frontdesk] No text about an urgent call:", error.message);
  }
}

/** The length of three texts. */
const MAX_LENGTH = 450;
