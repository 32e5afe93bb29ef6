/**
 * Decides whether a message may be sent, and when. Call `admit` for every message, in the transaction that stores it. Returns the
 * earliest time, or refuses:
 *
 *   const dueAt = admit(tx, { channel: "text", to, at: sendAt });
 *
 * People have no limit. Assistants have one for each hour. Workflows send only at certain hours, and a number of messages
 * each day; further ones wait. Workflows also skip suppressed email addresses. A message that has waited, or is automatic, is
 * checked again right before it is sent (`recheck.ts`).
 */
import type { EmailAddress } from "../../domain/api/email.ts";
import { isSatelliteNumber } from "../../domain/phone.ts";
import { emailOwner } from "../core/mail/owner-mail.ts";
import { refuse } from "../core/refusal.ts";
import type { Account, Tx } from "../core/store/account.ts";
import { count, countOf } from "../core/store/counts.ts";
import type { About } from "../core/store/messages.ts";
import { optOutRefusal } from "./recheck.ts";
import { assertNotSuspended, type Channel } from "./suspended.ts";
import { reserveTime, type SuitableTimes, timeToCall } from "./workflow-times.ts";

export interface OutgoingMessage {
  channel: Channel;
  /** A phone number or an address. */
  to: string;
  /** When to send the message. Without it, now. */
  at?: string | null;
  /** The message never waits longer than `until`. It is checked again then, and left out as too late. */
  about?: SuitableTimes;
  /** The user has just pressed a button, and waits for the call. */
  isAwaited?: boolean;
}

export function admit(tx: Tx, message: OutgoingMessage): string {
  const { channel, to, at, about } = message;
  assertNotSuspended(tx, channel);
  const isWorkflow = tx.by?.kind === "workflow";
  const refusal = optOutRefusal(tx, { channel, to, isByWorkflow: isWorkflow });
  if (refusal) throw refusal;
  countForHour(tx, "message");
  const wanted = at ?? tx.now;
  if (isWorkflow && channel === "call") {
    const time = timeToCall(tx, message);
    // The caller has to ask again at that time.
    if (time > tx.now) return time;
  }
  const { isForStranger } = tx;
  if (isForStranger) assertAffordable(tx, message);
  return isWorkflow && channel !== "call"
    ? reserveTime(tx, { channel, to, wanted, isForStranger, ...about })
    : wanted;
}

interface EmailToAdmit {
  to: EmailAddress[];
  cc?: EmailAddress[];
  bcc?: EmailAddress[];
  about?: About;
}

/** Calls `admit` for each recipient, and returns the latest time. */
export function admitEmail(
  tx: Tx,
  { to, cc = [], bcc = [], about }: EmailToAdmit,
  at: string,
): string {
  const times = [...to, ...cc, ...bcc].map(({ email }) =>
    admit(tx, { channel: "email", to: email, at, about }),
  );
  return times.sort().at(-1) ?? at;
}

/** Admits a message to many people. The sender has to check the recipients. */
export function admitBulk(tx: Tx, channel: Channel): void {
  assertNotSuspended(tx, channel);
  countForHour(tx, "bulk send");
}

const MAX_PER_HOUR = { message: 100, "bulk send": 10, run: 30 };

/** Refuses when assistants, with all their keys together, have reached their limit for this hour. Others have no such limit. */
export function countForHour(tx: Tx, what: keyof typeof MAX_PER_HOUR): void {
  if (tx.by?.kind !== "assistant") return;
  const most = MAX_PER_HOUR[what];
  if (count(tx, `assistant ${what}`, tx.now.slice(0, 13)) <= most) return;
  throw refuse(
    "RATE_LIMITED",
    `Assistants may do ${most} of these an hour. Try again in the next one.`,
  );
}

const MAX_ANSWERS_PER_DAY = 5;

/** Limits how often workflows answer one person a day, because another program may be answering them automatically. */
export const mayAnswer = (tx: Tx, to: string): boolean =>
  count(tx, `answer ${to.toLowerCase()}`, tx.now.slice(0, 10)) <= MAX_ANSWERS_PER_DAY;

const HOSTED = "hosted email";
const MAX_HOSTED_PER_DAY = { known: 300, stranger: 20 };

/** Limits the emails a day from the service's own address, because anybody can sign up and use it. Further ones wait. */
export function assertFewHostedToday(account: Account, who: keyof typeof MAX_HOSTED_PER_DAY): void {
  const most = MAX_HOSTED_PER_DAY[who];
  if (countOf(account, HOSTED, account.now().toISOString().slice(0, 10)) < most) return;
  const message = `Only ${most} emails a day go out from Halvery's address${who === "stranger" ? " in an account's first week" : ""}. Connect a mailbox of your own for more.`;
  throw refuse("MAIL_NOT_SENT", message);
}

/** Counts an email that the service's mail server has accepted. */
export const countHosted = (tx: Tx): number => count(tx, HOSTED, tx.now.slice(0, 10));

/** A mailbox can send some five hundred emails a day, and most of them are for customers. Calls cost money for each minute. */
const MAX_FOR_STRANGERS_PER_DAY = { text: 300, email: 300, "campaign email": 1_000, call: 30 };
type ToStranger = keyof typeof MAX_FOR_STRANGERS_PER_DAY;

export const ENOUGH_FOR_STRANGERS =
  "Left out: people whom you know only from a form, a booking or the like had enough messages today.";

/**
 * Counts a message to a stranger (`strangers.ts`), and returns false when the day's limit is reached. Anybody can cause such
 * messages at the shop's cost, for example by booking with ever new addresses. Sends the shop an email when the limit is
 * reached.
 */
export function mayWriteToStranger(tx: Tx, channel: ToStranger): boolean {
  const most = MAX_FOR_STRANGERS_PER_DAY[channel];
  const today = tx.now.slice(0, 10);
  if (countOf(tx, `stranger ${channel}`, today) >= most) return false;
  if (count(tx, `stranger ${channel}`, today) === most) {
    const what = `${channel}s`;
    emailOwner(tx, {
      subject: `Strangers had ${most} ${what} sent today`,
      text: [
        `Halvery has sent ${most} ${what} today to people whom you know only from a form, a booking, a webhook or an unknown number. For the rest of the day such people get no more of them. Customers do.`,
        "If you didn't expect that many, somebody may be misusing one of your forms or links: look through your newest contacts, and pause the form, the link or the workflow that writes to them.",
      ],
    });
  }
  return true;
}

function assertAffordable(tx: Tx, { channel, to }: OutgoingMessage): void {
  if (channel !== "email" && isSatelliteNumber(to)) {
    throw refuse(
      "RATE_LIMITED",
      "Left out: calls and texts to such a number cost many times more.",
    );
  }
  if (!mayWriteToStranger(tx, channel)) throw refuse("RATE_LIMITED", ENOUGH_FOR_STRANGERS);
}
