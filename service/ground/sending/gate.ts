/**
 * Whatever sends something asks here first, in the transaction that writes it, whoever is behind it. It answers from when
 * on the message may go, or refuses:
 *
 *   const dueAt = admit(tx, { channel: "text", to, at: sendAt });
 *
 * People send at their own pace. Assistants have a limit for each hour, and workflows share their hours and a number for
 * each day: what is over waits. Workflows write to nobody who wants no mail. What has waited, or goes out by itself, is
 * asked about again right before it leaves (`again.ts`).
 */
import { z } from "zod";
import type { EmailAddress } from "../../../domain/api/email.ts";
import { nextTime, opensAtAll, openTime, type SendWindow } from "../../../domain/due-times.ts";
import { isOfNoCountry } from "../../../domain/phone.ts";
import { openDaytimeFor } from "../../../domain/quiet-hours.ts";
import { dateKeyInZone } from "../../../domain/zones.ts";
import { type Job, schedule } from "../jobs/jobs.ts";
import { writeToOwner } from "../mail/owner-mail.ts";
import { refuse } from "../refusal.ts";
import { readStored } from "../settings/stored.ts";
import { accountZone } from "../settings/zone.ts";
import { type Account, type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { timeAfter } from "../store/times.ts";
import { type About, whyUnwanted } from "./again.ts";
import { assertNotSuspended, type Channel } from "./suspended.ts";

export interface Departure {
  channel: Channel;
  /** A phone number or an address. */
  to: string;
  /** When it is wanted; now, without it. */
  at?: string | null;
  /** The hours and limits of workflows hold it back for no longer than that. Then it is asked about again, and left out. */
  until?: string | null;
  /** Somebody has just pressed a button for it. */
  isAwaited?: boolean;
}

export function admit(tx: Tx, departure: Departure): string {
  const { channel, to, at, until } = departure;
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
  if (tx.isForStranger) assertAffordable(tx, departure);
  return isWorkflow && channel !== "call" ? placeInDay(tx, { channel, to, wanted, until }) : wanted;
}

/** By day where it rings, and in the hours of workflows. */
function timeToCall(tx: Tx, { to, isAwaited }: Departure): string {
  const zone = accountZone(tx);
  const hours = readStored(tx, WORKFLOW_WINDOW.key, WORKFLOW_WINDOW.schema);
  if (!isAwaited) return openDaytimeFor(to, tx.now, zone, hours);
  return new Date(openTime(hours, Date.parse(tx.now), zone)).toISOString();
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
    admit(tx, { channel: "email", to: email, at, until: about?.until }),
  );
  return times.sort().at(-1) ?? at;
}

/** For a message to many, whose recipients are looked through by who sends it. */
export function admitBulk(tx: Tx, channel: Channel): void {
  assertNotSuspended(tx, channel);
  countForHour(tx, "bulk send");
}

const DAY = 24 * 3_600_000;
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

/** Providers close the mailbox that writes to thousands, and a call costs by the minute. */
const MOST_FOR_STRANGERS = { text: 300, email: 1_000, call: 30 };
const IN_WORDS = { text: "texts", email: "emails", call: "calls" };

export const ENOUGH_FOR_STRANGERS =
  "Left out: people whom you know only from a form, a booking or the like had enough messages today.";

/**
 * For what anybody can have sent to anyone at the shop's cost (`strangers.ts`): by booking from ever new addresses, or by
 * calls that show somebody else's number. The shop is told once a day.
 */
export function mayWriteToStranger(tx: Tx, channel: Channel): boolean {
  const most = MOST_FOR_STRANGERS[channel];
  const today = tx.now.slice(0, 10);
  if (countOf(tx, `stranger ${channel}`, today) >= most) return false;
  if (count(tx, `stranger ${channel}`, today) === most) {
    const what = IN_WORDS[channel];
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
  if (channel !== "email" && isOfNoCountry(to)) {
    throw refuse(
      "RATE_LIMITED",
      "Left out: calls and texts to such a number cost many times more.",
    );
  }
  if (!mayWriteToStranger(tx, channel)) throw refuse("RATE_LIMITED", ENOUGH_FOR_STRANGERS);
}

export const sendWindow = z
  .object({
    days: z.array(z.number().int().min(0).max(6)).min(1, "has no day").max(7),
    start_hour: z.number().int().min(0).max(23),
    end_hour: z.number().int().min(1).max(24),
  })
  .refine(opensAtAll, "never opens: its end has to be after its start");

const cap = z.number().int().min(0).nullable();
const caps = z.object({ email: cap, sms: cap });

export const WORKFLOW_WINDOW = { key: "workflow_window", schema: sendWindow };
export const WORKFLOW_CAPS = { key: "workflow_caps", schema: caps };
export const DEFAULT_CAPS = { email: 400, sms: 200 };

interface Placed {
  channel: Written;
  to: string;
  wanted: string;
  until?: string | null;
}

/**
 * The first open hour of a day that isn't full. Each message counts on the day on which it goes. A text that waits for
 * another day would go at midnight, so it waits for the morning, too.
 */
function placeInDay(tx: Tx, { channel, to, wanted, until }: Placed): string {
  const zone = accountZone(tx);
  const hours: SendWindow | null = readStored(tx, WORKFLOW_WINDOW.key, WORKFLOW_WINDOW.schema);
  const most = capOf(tx, channel);
  // It waits for a better one, by which it gets its place.
  if (most === 0) return until ?? timeAfter(wanted, 366 * DAY);
  let time = openTime(hours, Date.parse(wanted), zone);
  for (let days = 0; days < 366; days++) {
    if (until && time >= Date.parse(until)) return until;
    const day = dateKeyInZone(time, zone);
    // Strangers wait for room that others leave, and never the other way round.
    const taken = tx.isForStranger
      ? sentByWorkflows(tx, channel, day)
      : countOf(tx, countedAs(tx, channel), day);
    if (taken < most) {
      count(tx, countedAs(tx, channel), day);
      break;
    }
    const midnight = nextTime({ zone, time: "00:00" }, time) as number;
    time =
      channel === "text"
        ? Date.parse(openDaytimeFor(to, new Date(midnight).toISOString(), zone, hours))
        : openTime(hours, midnight, zone);
  }
  return new Date(time).toISOString();
}

/** With other hours or limits, what workflows have written goes at another time. */
export function placeAnew(tx: Tx): void {
  const waiting = tx.all<Pick<Job, "kind" | "key" | "payload" | "due_at">>(
    `SELECT kind, key, payload, due_at FROM jobs WHERE kind IN ('texts.send', 'email.send')
       AND state = 'waiting' AND tries = 0 AND due_at > ? AND payload ->> '$.isByWorkflow' ORDER BY due_at, rowid`,
    tx.now,
  );
  const placed = waiting.map(({ payload, ...job }) => {
    const read: { isForStranger?: boolean } = JSON.parse(payload);
    const isText = job.kind === "texts.send";
    const channel: Written = isText ? "text" : "email";
    const table = isText ? "sms_messages" : "email_messages";
    const { until, to } = tx.get<{ until: string | null; to: string }>(
      `SELECT about ->> '$.until' AS until, ${isText ? "to_number" : "''"} AS "to" FROM ${table} WHERE id = ?`,
      job.key,
    ) ?? { until: null, to: "" };
    const of = { ...tx, isForStranger: read.isForStranger };
    return { ...job, payload: read, channel, table, until, to, of };
  });
  const zone = accountZone(tx);
  for (const { channel, due_at, until, of } of placed) {
    // There was no room for it on any day.
    if (due_at === until) continue;
    tx.run(
      "UPDATE sending_counts SET count = count - 1 WHERE what = ? AND period = ? AND count > 0",
      countedAs(of, channel),
      dateKeyInZone(Date.parse(due_at), zone),
    );
  }
  for (const { kind, key, payload, channel, table, until, to, of } of placed) {
    const dueAt = placeInDay(of, { channel, to, wanted: tx.now, until });
    schedule(tx, { kind, key, dueAt, payload });
    update(tx, table, key, { scheduled_send_at: dueAt });
  }
}

type Written = Exclude<Channel, "call">;

function capOf(db: Db, channel: Written): number {
  const name = channel === "text" ? "sms" : "email";
  return readStored(db, WORKFLOW_CAPS.key, WORKFLOW_CAPS.schema)?.[name] ?? DEFAULT_CAPS[name];
}

/** How many of the workflows' messages go on a day. */
export const sentByWorkflows = (db: Db, channel: Channel, day: string): number =>
  countOf(db, countedAs({}, channel), day) +
  countOf(db, countedAs({ isForStranger: true }, channel), day);

const countedAs = ({ isForStranger }: Pick<Tx, "isForStranger">, channel: Channel): string =>
  `workflow ${channel}${isForStranger ? " for strangers" : ""}`;

const countOf = (db: Db, what: string, period: string): number =>
  db.get<{ count: number }>(
    "SELECT count FROM sending_counts WHERE what = ? AND period = ?",
    what,
    period,
  )?.count ?? 0;

function count(tx: Tx, what: string, period: string): number {
  const past = timeAfter(tx.now, -2 * DAY);
  tx.run("DELETE FROM sending_counts WHERE period < ?", past.slice(0, 10));
  tx.run(
    `INSERT INTO sending_counts (what, period, count) VALUES (?, ?, 1)
     ON CONFLICT (what, period) DO UPDATE SET count = count + 1`,
    what,
    period,
  );
  return countOf(tx, what, period);
}
