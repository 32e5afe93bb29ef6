/**
 * Whatever sends something asks here first, in the transaction that writes it, whoever is behind it. It answers from when
 * on the message may go, or refuses:
 *
 *   const dueAt = admit(tx, { channel: "text", to, at: sendAt });
 *
 * People send at their own pace. Assistants have a limit for each hour, and workflows share their hours and a number for
 * each day: what is over waits. Workflows write to nobody who wants no mail. What has waited, or goes out by itself, is
 * asked about again right before it leaves (`recheck.ts`).
 */
import type { EmailAddress } from "../../domain/api/email.ts";
import { isSatelliteNumber } from "../../domain/phone.ts";
import { writeToOwner } from "../ground/mail/owner-mail.ts";
import { refuse } from "../ground/refusal.ts";
import type { Account, Tx } from "../ground/store/account.ts";
import { count, countOf } from "../ground/store/counts.ts";
import type { About } from "../ground/store/messages.ts";
import { whyUnwanted } from "./recheck.ts";
import { assertNotSuspended, type Channel } from "./suspended.ts";
import { reserveTime, timeToCall } from "./workflow-times.ts";

export interface Departure {
  channel: Channel;
  /** A phone number or an address. */
  to: string;
  /** When it is wanted; now, without it. */
  at?: string | null;
  /** The hours and limits of workflows hold it back until then at most. After that it is asked about again, and left out. */
  about?: Pick<About, "until" | "isForDay">;
  /** Somebody has just pressed a button for it. */
  isAwaited?: boolean;
}

export function admit(tx: Tx, departure: Departure): string {
  const { channel, to, at, about } = departure;
  assertNotSuspended(tx, channel);
  const isWorkflow = tx.by?.kind === "workflow";
  const refusal = whyUnwanted(tx, { channel, to, isByWorkflow: isWorkflow });
  if (refusal) throw refusal;
  countForHour(tx, "message");
  const wanted = at ?? tx.now;
  if (isWorkflow && channel === "call") {
    const time = timeToCall(tx, departure);
    // It is asked for once more then.
    if (time > tx.now) return time;
  }
  const { isForStranger } = tx;
  if (isForStranger) assertAffordable(tx, departure);
  return isWorkflow && channel !== "call"
    ? reserveTime(tx, { channel, to, wanted, isForStranger, ...about })
    : wanted;
}

interface Letter {
  to: EmailAddress[];
  cc?: EmailAddress[];
  bcc?: EmailAddress[];
  about?: About;
}

/** For all who get it. */
export function admitEmail(tx: Tx, { to, cc = [], bcc = [], about }: Letter, at: string): string {
  const times = [...to, ...cc, ...bcc].map(({ email }) =>
    admit(tx, { channel: "email", to: email, at, about }),
  );
  return times.sort().at(-1) ?? at;
}

/** For a message to many, whose recipients are looked through by who sends it. */
export function admitBulk(tx: Tx, channel: Channel): void {
  assertNotSuspended(tx, channel);
  countForHour(tx, "bulk send");
}

const MOST_AN_HOUR = { message: 100, "bulk send": 10, run: 30 };

/** For what assistants may do only so often, through all keys together. Others have no such limit. */
export function countForHour(tx: Tx, what: keyof typeof MOST_AN_HOUR): void {
  if (tx.by?.kind !== "assistant") return;
  const most = MOST_AN_HOUR[what];
  if (count(tx, `assistant ${what}`, tx.now.slice(0, 13)) <= most) return;
  throw refuse(
    "RATE_LIMITED",
    `Assistants may do ${most} of these an hour. Try again in the next one.`,
  );
}

const MOST_ANSWERS_A_DAY = 5;

/** For workflows that answer somebody's messages: there may be a program that answers, too. */
export const mayAnswer = (tx: Tx, to: string): boolean =>
  count(tx, `answer ${to.toLowerCase()}`, tx.now.slice(0, 10)) <= MOST_ANSWERS_A_DAY;

const HOSTED = "hosted email";
const MOST_HOSTED = { known: 300, stranger: 20 };

/** From the service's own address only so many mails go out a day: anybody could have signed up for it. Others wait. */
export function assertFewHostedToday(account: Account, who: keyof typeof MOST_HOSTED): void {
  const most = MOST_HOSTED[who];
  if (countOf(account, HOSTED, account.now().toISOString().slice(0, 10)) < most) return;
  const message = `Only ${most} emails a day go out from Halvery's address${who === "stranger" ? " in an account's first week" : ""}. Connect a mailbox of your own for more.`;
  throw refuse("MAIL_NOT_SENT", message);
}

/** What its server has taken. */
export const countHosted = (tx: Tx): number => count(tx, HOSTED, tx.now.slice(0, 10));

/** A mailbox takes some five hundred mails a day, and has to have room for customers. A call costs by the minute. */
const MOST_FOR_STRANGERS = { text: 300, email: 300, "campaign email": 1_000, call: 30 };
type ToStranger = keyof typeof MOST_FOR_STRANGERS;

export const ENOUGH_FOR_STRANGERS =
  "Left out: people whom you know only from a form, a booking or the like had enough messages today.";

/**
 * For what anybody can have sent to anyone at the shop's cost (`strangers.ts`): by booking from ever new addresses, or by
 * calls that show somebody else's number. The shop is told once a day.
 */
export function mayWriteToStranger(tx: Tx, channel: ToStranger): boolean {
  const most = MOST_FOR_STRANGERS[channel];
  const today = tx.now.slice(0, 10);
  if (countOf(tx, `stranger ${channel}`, today) >= most) return false;
  if (count(tx, `stranger ${channel}`, today) === most) {
    const what = `${channel}s`;
    writeToOwner(tx, {
      subject: `Strangers had ${most} ${what} sent today`,
      text: [
        `Halvery has sent ${most} ${what} today to people whom you know only from a form, a booking, a webhook or an unknown number. For the rest of the day such people get no more of them. Customers do.`,
        "If you didn't expect that many, somebody may be misusing one of your forms or links: look through your newest contacts, and pause the form, the link or the workflow that writes to them.",
      ],
    });
  }
  return true;
}

function assertAffordable(tx: Tx, { channel, to }: Departure): void {
  if (channel !== "email" && isSatelliteNumber(to)) {
    throw refuse(
      "RATE_LIMITED",
      "Left out: calls and texts to such a number cost many times more.",
    );
  }
  if (!mayWriteToStranger(tx, channel)) throw refuse("RATE_LIMITED", ENOUGH_FOR_STRANGERS);
}
