/** Decides when workflows may send and call. They have certain hours, and a limit for each day. Further messages wait. */
import { z } from "zod";
import { hasOpenHours, nextOpenTime, nextTime, type SendWindow } from "../../domain/due-times.ts";
import { DAY_MS, HOUR_MS } from "../../domain/durations.ts";
import { DAYTIME, mayBeNear, nextChanceFor, openDaytimeFor } from "../../domain/quiet-hours.ts";
import { dateKeyInZone } from "../../domain/zones.ts";
import { type Job, schedule } from "../core/jobs/jobs.ts";
import { readSetting } from "../core/settings/stored.ts";
import { accountZone } from "../core/settings/zone.ts";
import { type Tx, update } from "../core/store/account.ts";
import { count, countOf } from "../core/store/counts.ts";
import type { About } from "../core/store/messages.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import type { OutgoingMessage } from "./gate.ts";
import type { Channel } from "./suspended.ts";

export const sendWindow = z
  .object({
    days: z.array(z.number().int().min(0).max(6)).min(1, "has no day").max(7),
    start_hour: z.number().int().min(0).max(23),
    end_hour: z.number().int().min(1).max(24),
  })
  .refine(hasOpenHours, "never opens: its end has to be after its start");

const cap = z.number().int().min(0).nullable();
const caps = z.object({ email: cap, sms: cap });

export const WORKFLOW_WINDOW = { key: "workflow_window", schema: sendWindow };
export const WORKFLOW_CAPS = { key: "workflow_caps", schema: caps };
export const DEFAULT_CAPS = { email: 400, sms: 200 };

/** Says when a message suits its recipient, and when it is outdated. */
export type SuitableTimes = Pick<About, "until" | "isForDay" | "needsDaytime" | "due">;

interface Message extends SuitableTimes {
  channel: MessageChannel;
  to: string;
}

interface TimeRequest extends Message {
  wanted: string;
  isForStranger?: boolean;
}

/**
 * Returns the first allowed time on a day whose limit isn't reached, and counts the message for that day. So call it once for
 * each message. A text that has to wait for another day is sent in the morning, not at midnight.
 */
export function reserveTime(tx: Tx, { wanted, isForStranger, ...message }: TimeRequest): string {
  const { channel, until, isForDay } = message;
  const zone = accountZone(tx);
  const most = dailyLimit(tx, channel);
  // The limit is 0, so nothing may be sent. When the user raises it, `rescheduleWaiting` gives the message a new time.
  if (most === 0) return until ?? timeAfter(wanted, 366 * DAY_MS);
  const kind = { isForStranger, isForDay };
  let time = nextSendTime(tx, wanted, message);
  for (let days = 0; days < 366; days++) {
    if (until && time >= Date.parse(until)) return until;
    const day = dateKeyInZone(time, zone);
    if (usedForKind(tx, kind, channel, day) < most) {
      count(tx, countKey(kind, channel), day);
      break;
    }
    const midnight = nextTime({ zone, time: "00:00" }, time) as number;
    time = nextSendTime(tx, new Date(midnight).toISOString(), {
      channel,
      to: message.to,
      due: message.due,
      needsDaytime: "everywhere",
    });
  }
  return new Date(time).toISOString();
}

const windowOf = (db: Db): SendWindow | null =>
  readSetting(db, WORKFLOW_WINDOW.key, WORKFLOW_WINDOW.schema);

/** True if the user has set hours in which workflows may send. */
export const hasSetHours = (db: Db): boolean => windowOf(db) !== null;

/**
 * Returns when workflows may next send, in epoch milliseconds. A message for a certain day is sent on that day: within the
 * allowed hours if any are left, otherwise at once. Emails wake nobody, so only the hours that the user has set count for them.
 */
export function nextSendTime(
  tx: Tx,
  from: string,
  { channel, to, until, isForDay, due = tx.now, ...message }: Message,
): number {
  const hours = windowOf(tx);
  const zone = accountZone(tx);
  const time = Date.parse(from);
  if (isForDay && until) {
    const open = nextOpenTime(hours && { ...hours, days: DAYTIME.days }, time, zone);
    return open < Date.parse(until) ? open : time;
  }
  const needsDaytime = isLate(tx, due) ? "everywhere" : message.needsDaytime;
  if (channel === "email" || !needsDaytime) return nextOpenTime(hours, time, zone);
  // A shop in Moscow mustn't wait until it is day in all of Russia.
  if (!mayBeNear(to, from, zone)) {
    const timeBy = (find: typeof openDaytimeFor) =>
      Date.parse(find(to, from, zone, hours ?? DAYTIME));
    const next = timeBy(openDaytimeFor);
    const isLastChance = timeAfter(due, DAY_MS) < tx.now || (until && next >= Date.parse(until));
    return isLastChance ? timeBy(nextChanceFor) : next;
  }
  return nextOpenTime(hours ?? (needsDaytime === "everywhere" ? DAYTIME : null), time, zone);
}

interface DueMessage {
  isByWorkflow?: boolean;
  isForStranger?: boolean;
  /** The record that the message is about, as the JSON stored with the message. */
  about: string | null;
  /** Only needed for texts, because emails wake nobody. */
  created_at?: string;
  scheduled_send_at: string | null;
}

/**
 * Returns undefined if a due message may be sent now. Otherwise returns its new time, because its workflow is paused, or the
 * program was closed during the allowed hours. A message planned for an earlier day gets a new time too, by which it counts
 * for today. Otherwise the messages of a weekend would exceed Monday's limit.
 */
export function nextAllowedTime(
  tx: Tx,
  channel: MessageChannel,
  to: string,
  { isByWorkflow, isForStranger, about, created_at, scheduled_send_at: planned }: DueMessage,
): string | undefined {
  if (!isByWorkflow) return undefined;
  const stored: Partial<About> = JSON.parse(about ?? "{}");
  const { table = "", id = "", until, isForDay, needsDaytime, due = created_at } = stored;
  if (until && tx.tables[table]?.messages?.isHeld?.(tx, id)) return until;
  const message = { channel, to, until, isForDay, needsDaytime, due };
  const dayOf = (time: string) => dateKeyInZone(Date.parse(time), accountZone(tx));
  const isOfToday = !planned || dayOf(planned) === dayOf(tx.now);
  const isOpen = nextSendTime(tx, tx.now, message) <= Date.parse(tx.now);
  if (isOpen && isOfToday) return undefined;
  const request = { ...message, wanted: tx.now, isForStranger };
  if (planned) releaseTime(tx, request, planned);
  return reserveTime(tx, request);
}

/** Call this for a message that won't be sent, so that another one takes its place within the daily limit. */
export function releasePlace(tx: Tx, channel: MessageChannel, message: DueMessage): void {
  const { isByWorkflow, isForStranger, about, scheduled_send_at: planned } = message;
  if (!isByWorkflow || !planned) return;
  const { until, isForDay }: Partial<About> = JSON.parse(about ?? "{}");
  releaseTime(tx, { channel, until, isForDay, isForStranger }, planned);
}

/** Makes room for another message on the day for which this one was planned. Call it before `reserveTime` gives it a new time. */
function releaseTime(
  tx: Tx,
  message: Pick<TimeRequest, "channel" | "until" | "isForDay" | "isForStranger">,
  planned: string,
): void {
  // Such a message found no day with room, so it was never counted.
  if (planned === message.until) return;
  tx.run(
    "UPDATE sending_counts SET count = count - 1 WHERE what = ? AND period = ? AND count > 0",
    countKey(message, message.channel),
    dateKeyInZone(Date.parse(planned), accountZone(tx)),
  );
}

/** True if more than an hour has passed, for example because the computer was off. Then a text can wait for the day, too. */
export const isLate = (tx: Tx, planned: string | null | undefined): boolean =>
  planned != null && timeAfter(planned, HOUR_MS) < tx.now;

/**
 * Gives the waiting messages of workflows new times, after the user has changed the hours or limits. Before messages are
 * cancelled, pass their ids, so that others take their places.
 */
export function rescheduleWaiting(tx: Tx, cancelled: readonly string[] = []): void {
  const waiting = tx.all<Pick<Job, "kind" | "key" | "payload" | "due_at">>(
    `SELECT kind, key, payload, due_at FROM jobs WHERE kind IN ('texts.send', 'email.send')
       AND state = 'waiting' AND tries = 0 AND due_at > ? AND payload ->> '$.isByWorkflow' ORDER BY due_at, rowid`,
    tx.now,
  );
  const messages = waiting.map(({ payload, ...job }) => {
    const isText = job.kind === "texts.send";
    const table = isText ? "sms_messages" : "email_messages";
    const { about, to, written } = tx.get<{ about: string | null; to: string; written: string }>(
      `SELECT about, ${isText ? "to_number" : "''"} AS "to", created_at AS written FROM ${table} WHERE id = ?`,
      job.key,
    ) ?? { about: null, to: "", written: tx.now };
    const {
      until,
      isForDay,
      needsDaytime,
      due = written,
    }: Partial<About> = JSON.parse(about ?? "{}");
    const stored: { isForStranger?: boolean } = JSON.parse(payload);
    const channel: MessageChannel = isText ? "text" : "email";
    const { isForStranger } = stored;
    const message = { channel, to, until, isForDay, needsDaytime, due };
    const request = { ...message, isForStranger, wanted: tx.now };
    return { ...job, payload: stored, table, request };
  });
  for (const { due_at, request } of messages) releaseTime(tx, request, due_at);
  const leaving = new Set(cancelled);
  for (const { kind, key, payload, table, request } of messages) {
    if (leaving.has(key)) continue;
    const dueAt = reserveTime(tx, request);
    schedule(tx, { kind, key, dueAt, payload });
    update(tx, table, key, { scheduled_send_at: dueAt });
  }
}

type MessageChannel = Exclude<Channel, "call">;

function dailyLimit(db: Db, channel: MessageChannel): number {
  const name = channel === "text" ? "sms" : "email";
  return readSetting(db, WORKFLOW_CAPS.key, WORKFLOW_CAPS.schema)?.[name] ?? DEFAULT_CAPS[name];
}

interface Kind {
  isForStranger?: boolean;
  isForDay?: boolean;
}

const KINDS: Kind[] = [true, false].flatMap((isForStranger) =>
  [true, false].map((isForDay) => ({ isForStranger, isForDay })),
);

/** Counts all messages of workflows on a day. */
export const sentByWorkflows = (db: Db, channel: Channel, day: string): number =>
  usedForKind(db, { isForStranger: true }, channel, day);

/**
 * Returns how much of the day's limit is used up for a message of this kind. Messages to customers ignore those to strangers, and
 * messages for this very day ignore those that could wait. So the less important ones never take the place of the others.
 */
const usedForKind = (db: Db, kind: Kind, channel: Channel, day: string): number =>
  KINDS.filter((other) => kind.isForStranger || !other.isForStranger)
    .filter((other) => !kind.isForDay || other.isForDay)
    .reduce((sum, other) => sum + countOf(db, countKey(other, channel), day), 0);

const countKey = ({ isForStranger, isForDay }: Kind, channel: Channel): string =>
  `workflow ${channel}${isForStranger ? " for strangers" : ""}${isForDay ? " for that day" : ""}`;

/** Returns when a workflow may call: in the daytime of the person called, and within the allowed hours. */
export function timeToCall(
  tx: Tx,
  { to, isAwaited }: Pick<OutgoingMessage, "to" | "isAwaited">,
): string {
  const zone = accountZone(tx);
  const hours = windowOf(tx);
  if (!isAwaited) return openDaytimeFor(to, tx.now, zone, hours);
  return new Date(nextOpenTime(hours, Date.parse(tx.now), zone)).toISOString();
}
