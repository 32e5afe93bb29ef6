/** Schedules the job that tells Twilio who answers calls. */
import { schedule } from "../../core/jobs/jobs.ts";
import type { Tx } from "../../core/store/account.ts";

export const ANSWERING_JOB = "phone.answer";

/** Call this after changing who answers calls. Otherwise Twilio learns of it up to a minute later. */
export function updateAnsweringSoon(tx: Tx): void {
  if (!tx.get("SELECT id FROM twilio_functions")) return;
  schedule(tx, { kind: ANSWERING_JOB, key: "account", dueAt: tx.now });
}

/** Schedules the next run of a repeated job, unless an earlier one was scheduled while this one ran. */
export function scheduleNext(tx: Tx, kind: string, wait: number, payload = {}): void {
  if (tx.get("SELECT id FROM jobs WHERE kind = ?", kind)) return;
  schedule(tx, { kind, key: "account", dueAt: wait, payload });
}
