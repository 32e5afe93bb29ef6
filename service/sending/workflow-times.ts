/** When workflows may write and call, and how much on a day: what is over waits. */

import { z } from "zod";
import { hasOpenHours, nextOpenTime, nextTime, type SendWindow } from "../../domain/due-times.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { openDaytimeFor } from "../../domain/quiet-hours.ts";
import { dateKeyInZone } from "../../domain/zones.ts";
import { type Job, schedule } from "../ground/jobs/jobs.ts";
import { readSetting } from "../ground/settings/stored.ts";
import { accountZone } from "../ground/settings/zone.ts";
import { type Tx, update } from "../ground/store/account.ts";
import { count, countOf } from "../ground/store/counts.ts";
import type { About } from "../ground/store/messages.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { timeAfter } from "../ground/store/times.ts";
import type { Departure } from "./gate.ts";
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

interface Placed extends Pick<About, "until" | "isForDay"> {
  channel: Written;
  to: string;
  wanted: string;
  isForStranger?: boolean;
}

/**
 * The first open hour of a day that isn't full. Each message counts on the day on which it goes. A text that waits for
 * another day would go at midnight, so it waits for the morning, too.
 */
export function reserveTime(
  tx: Tx,
  { channel, to, wanted, until, isForDay, isForStranger }: Placed,
): string {
  const zone = accountZone(tx);
  const hours = windowOf(tx);
  const most = capOf(tx, channel);
  // It waits for a better one, by which it gets its place.
  if (most === 0) return until ?? timeAfter(wanted, 366 * DAY_MS);
  const kind = { isForStranger, isForDay };
  let time = openFrom(tx, wanted, { until, isForDay });
  for (let days = 0; days < 366; days++) {
    if (until && time >= Date.parse(until)) return until;
    const day = dateKeyInZone(time, zone);
    if (takenFrom(tx, kind, channel, day) < most) {
      count(tx, countedAs(kind, channel), day);
      break;
    }
    const midnight = nextTime({ zone, time: "00:00" }, time) as number;
    time =
      channel === "text"
        ? Date.parse(openDaytimeFor(to, new Date(midnight).toISOString(), zone, hours))
        : nextOpenTime(hours, midnight, zone);
  }
  return new Date(time).toISOString();
}

const windowOf = (db: Db): SendWindow | null =>
  readSetting(db, WORKFLOW_WINDOW.key, WORKFLOW_WINDOW.schema);

/**
 * Returns when workflows may next write, in epoch milliseconds. What is for one day goes on that day: in the hours if any are
 * left of them, otherwise at once.
 */
export function openFrom(
  tx: Tx,
  from: string,
  { until, isForDay }: Pick<About, "until" | "isForDay">,
): number {
  const hours = windowOf(tx);
  const zone = accountZone(tx);
  const time = Date.parse(from);
  if (!isForDay || !until) return nextOpenTime(hours, time, zone);
  const open = nextOpenTime(hours && { ...hours, days: EVERY_DAY }, time, zone);
  return open < Date.parse(until) ? open : time;
}

const EVERY_DAY = [0, 1, 2, 3, 4, 5, 6];

interface Leaving {
  isByWorkflow?: boolean;
  isForStranger?: boolean;
  /** As it is stored with the message. */
  about: string | null;
  scheduled_send_at: string | null;
}

/**
 * Returns when a message of a workflow goes instead, if it may not go now: its workflow is paused, or the program was closed
 * during its hours. What was to go on an earlier day is counted for today, so that a Monday isn't over the limit because the
 * weekend's messages go, too.
 */
export function nextHours(
  tx: Tx,
  channel: Written,
  to: string,
  { isByWorkflow, isForStranger, about, scheduled_send_at: planned }: Leaving,
): string | undefined {
  if (!isByWorkflow) return undefined;
  const { table = "", id = "", until, isForDay }: Partial<About> = JSON.parse(about ?? "{}");
  if (until && tx.tables[table]?.messages?.isHeld?.(tx, id)) return until;
  const dayOf = (time: string) => dateKeyInZone(Date.parse(time), accountZone(tx));
  const isOfToday = !planned || dayOf(planned) === dayOf(tx.now);
  const isOpen = openFrom(tx, tx.now, { until, isForDay }) <= Date.parse(tx.now);
  if (isOpen && isOfToday) return undefined;
  return reserveTime(tx, { channel, to, wanted: tx.now, until, isForDay, isForStranger });
}

/** With other hours or limits, what workflows have written goes at another time. */
export function rescheduleWaiting(tx: Tx): void {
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
    const { about, to } = tx.get<{ about: string | null; to: string }>(
      `SELECT about, ${isText ? "to_number" : "''"} AS "to" FROM ${table} WHERE id = ?`,
      job.key,
    ) ?? { about: null, to: "" };
    const { until, isForDay }: Partial<About> = JSON.parse(about ?? "{}");
    const { isForStranger } = read;
    return { ...job, payload: read, channel, table, until, to, isForDay, isForStranger };
  });
  const zone = accountZone(tx);
  for (const { channel, due_at, until, ...kind } of placed) {
    // There was no room for it on any day.
    if (due_at === until) continue;
    tx.run(
      "UPDATE sending_counts SET count = count - 1 WHERE what = ? AND period = ? AND count > 0",
      countedAs(kind, channel),
      dateKeyInZone(Date.parse(due_at), zone),
    );
  }
  for (const { kind, key, payload, channel, table, until, isForDay, to, isForStranger } of placed) {
    const wanted = tx.now;
    const dueAt = reserveTime(tx, { channel, to, wanted, until, isForDay, isForStranger });
    schedule(tx, { kind, key, dueAt, payload });
    update(tx, table, key, { scheduled_send_at: dueAt });
  }
}

type Written = Exclude<Channel, "call">;

function capOf(db: Db, channel: Written): number {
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

/** How many of the workflows' messages go on a day. */
export const sentByWorkflows = (db: Db, channel: Channel, day: string): number =>
  takenFrom(db, { isForStranger: true }, channel, day);

/**
 * How much of the day's limit a message finds taken. Strangers wait for room that customers leave, and what can go on
 * another day for room that is left by what can't: never the other way round.
 */
const takenFrom = (db: Db, kind: Kind, channel: Channel, day: string): number =>
  KINDS.filter((other) => kind.isForStranger || !other.isForStranger)
    .filter((other) => !kind.isForDay || other.isForDay)
    .reduce((sum, other) => sum + countOf(db, countedAs(other, channel), day), 0);

const countedAs = ({ isForStranger, isForDay }: Kind, channel: Channel): string =>
  `workflow ${channel}${isForStranger ? " for strangers" : ""}${isForDay ? " for that day" : ""}`;

/** By day where it rings, and in the hours of workflows. */
export function timeToCall(tx: Tx, { to, isAwaited }: Pick<Departure, "to" | "isAwaited">): string {
  const zone = accountZone(tx);
  const hours = windowOf(tx);
  if (!isAwaited) return openDaytimeFor(to, tx.now, zone, hours);
  return new Date(nextOpenTime(hours, Date.parse(tx.now), zone)).toISOString();
}
