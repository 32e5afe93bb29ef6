/** When workflows may write and call, and how much on a day: what is over waits. */
import { z } from "zod";
import { nextTime, opensAtAll, openTime, type SendWindow } from "../../../domain/due-times.ts";
import { openDaytimeFor } from "../../../domain/quiet-hours.ts";
import { dateKeyInZone } from "../../../domain/zones.ts";
import { type Job, schedule } from "../jobs/jobs.ts";
import { readStored } from "../settings/stored.ts";
import { accountZone } from "../settings/zone.ts";
import { type Tx, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { timeAfter } from "../store/times.ts";
import { count, countOf } from "./counts.ts";
import type { Departure } from "./gate.ts";
import type { Channel } from "./suspended.ts";

const DAY = 24 * 3_600_000;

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
export function placeInDay(tx: Tx, { channel, to, wanted, until }: Placed): string {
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

interface Leaving {
  isByWorkflow?: boolean;
  isForStranger?: boolean;
  /** As it is stored with the message. */
  about: string | null;
}

/**
 * When what a workflow has written goes instead, where its hours are over by now: the program may have been closed while
 * they were open, or who sends it out of reach.
 */
export function nextHours(
  tx: Tx,
  channel: Written,
  to: string,
  { isByWorkflow, isForStranger, about }: Leaving,
): string | undefined {
  if (!isByWorkflow) return undefined;
  const hours: SendWindow | null = readStored(tx, WORKFLOW_WINDOW.key, WORKFLOW_WINDOW.schema);
  const now = Date.parse(tx.now);
  if (openTime(hours, now, accountZone(tx)) <= now) return undefined;
  const { until } = JSON.parse(about ?? "{}");
  return placeInDay({ ...tx, isForStranger }, { channel, to, wanted: tx.now, until });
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

/** By day where it rings, and in the hours of workflows. */
export function timeToCall(tx: Tx, { to, isAwaited }: Departure): string {
  const zone = accountZone(tx);
  const hours = readStored(tx, WORKFLOW_WINDOW.key, WORKFLOW_WINDOW.schema);
  if (!isAwaited) return openDaytimeFor(to, tx.now, zone, hours);
  return new Date(openTime(hours, Date.parse(tx.now), zone)).toISOString();
}
