/** Computes when a wait ends. */
import type { StepConfig } from "../../domain/api/workflows.ts";
import { nextTime } from "../../domain/due-times.ts";
import { isShortWait } from "../../domain/workflows/waits.ts";
import { dateKeyInZone, zonedTimeToInstant } from "../../domain/zones.ts";
import { refuse } from "../core/refusal.ts";
import { accountZone } from "../core/settings/zone.ts";
import type { Tx } from "../core/store/account.ts";
import type { Run } from "./runs.ts";
import { lastSendTime } from "./sent-messages.ts";
import { fill } from "./steps/context.ts";
import { valuesOf } from "./values.ts";

export interface WaitLength {
  until: string;
  /** The run isn't shown as waiting, and its stop conditions aren't checked. */
  isShort: boolean;
  output: object;
}

/** Returns undefined if the record has no date in that field. */
export function waitLength(tx: Tx, run: Run, config: StepConfig): WaitLength | undefined {
  const end = endOfWait(tx, run, config);
  if (end === undefined) return undefined;
  const delay_seconds = Math.max(0, Math.ceil((end - Date.parse(tx.now)) / 1_000));
  const isShort = isShortWait({ ...config, delay_seconds });
  const output = { delay_seconds, resumed_from: isShort ? "inline" : "cron" };
  return { until: new Date(end).toISOString(), isShort, output };
}

function endOfWait(tx: Tx, run: Run, config: StepConfig): number | undefined {
  const { until_date: date, until_time: time } = config;
  if (date != null) {
    const zone = accountZone(tx);
    const day = parseDay(fill(date, valuesOf(tx, run)), zone);
    if (!day) return undefined;
    const due = day.add({ days: config.until_offset_days ?? 0 });
    return zonedTimeToInstant(due.toString(), time || "09:00", zone);
  }
  const now = Date.parse(tx.now);
  return endFrom(tx, config, Math.max(now, lastSendTime(tx, run) ?? now));
}

/** Returns when a wait ends that counts from `start`. */
function endFrom(tx: Tx, { until_time: time, delay_seconds }: StepConfig, start: number): number {
  // A time of day always comes again.
  if (time) return nextTime({ zone: accountZone(tx), time }, start) as number;
  return start + (delay_seconds ?? 0) * 1_000;
}

/**
 * Returns when the wait ends if the message before it was sent later than planned, for example because its mailbox couldn't
 * send. Otherwise the next message would follow at once.
 */
export function endAfterLastMessage(tx: Tx, run: Run, config: StepConfig): string | undefined {
  const lastSent = config.until_date == null ? lastSendTime(tx, run) : undefined;
  return lastSent === undefined ? undefined : new Date(endFrom(tx, config, lastSent)).toISOString();
}

function parseDay(text: string, zone: string): Temporal.PlainDate | undefined {
  if (!text) return undefined;
  try {
    const day = text.includes("T") ? dateKeyInZone(Date.parse(text), zone) : text;
    return Temporal.PlainDate.from(day, { overflow: "reject" });
  } catch {
    throw refuse("INVALID_BODY", `"${text.slice(0, 80)}" is not a date such as 2027-03-08`);
  }
}
