import { schedule } from "../../ground/jobs/jobs.ts";
import type { Tx } from "../../ground/store/account.ts";

export const ANSWER = "phone.answer";

/** After a change of what decides who answers. Without it, the change holds within a minute. */
export function answerAnew(tx: Tx): void {
  if (!tx.get("SELECT id FROM twilio_functions")) return;
  schedule(tx, { kind: ANSWER, key: "account", dueAt: tx.now });
}

/** The next round of what is done every so often, unless it is wanted sooner since this one began. */
export function scheduleNext(tx: Tx, kind: string, wait: number, payload = {}): void {
  if (tx.get("SELECT id FROM jobs WHERE kind = ?", kind)) return;
  schedule(tx, { kind, key: "account", dueAt: wait, payload });
}
