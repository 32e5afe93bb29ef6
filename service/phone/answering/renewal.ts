import { schedule } from "../../ground/jobs/jobs.ts";
import type { Tx } from "../../ground/store/account.ts";

/** After a change of what decides who answers. Without it, the change holds within a minute. */
export function answerAnew(tx: Tx): void {
  if (!tx.get("SELECT id FROM twilio_functions")) return;
  schedule(tx, { kind: "phone.answer", key: "account", dueAt: tx.now });
}
