/** Sends a failed message again. */
import type { RetryReply } from "../../../domain/api/campaigns/recipients.ts";
import { refuse } from "../../core/refusal.ts";
import { type Tx, update } from "../../core/store/account.ts";
import { campaignById } from "../campaigns.ts";
import { resetTotals } from "../totals.ts";
import { sendSoon } from "./queue.ts";
import { type Recipient, recipientById } from "./recipients.ts";

/** In a finished campaign, only this message is sent. */
export function retry(tx: Tx, id: string, recipientId: string): RetryReply {
  const campaign = campaignById(tx, id);
  const recipient = recipientById(tx, recipientId);
  if (!recipient || recipient.campaign_id !== id) {
    throw refuse("NOT_FOUND", "This recipient is no longer there.");
  }
  if (recipient.status !== "failed") throw refuse("CONFLICT", "This message hasn't failed.");
  if (recipient.failed_step) forgetStep(tx, recipient, recipient.failed_step);
  update(tx, "campaign_recipients", recipientId, {
    status: "queued",
    due_at: tx.now,
    failed_at: null,
    failure_reason: null,
    problem_code: null,
  });
  resetTotals(tx, id);
  if (campaign.status === "sent") update(tx, "campaigns", id, { status: "sending" });
  if (campaign.status !== "paused") sendSoon(tx, id);
  return { waits_for_resume: campaign.status === "paused" };
}

function forgetStep(tx: Tx, { id, done }: Recipient, step: string): void {
  tx.run("DELETE FROM campaign_messages WHERE recipient_id = ? AND step_id = ?", id, step);
  const others = done.filter((id) => id !== step);
  update(tx, "campaign_recipients", id, { done: JSON.stringify(others) });
}
