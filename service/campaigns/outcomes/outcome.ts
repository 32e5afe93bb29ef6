/** Stores what Resend reports about an email with its recipient. */

import { type Tx, update } from "../../core/store/account.ts";
import { suppress } from "../../email/suppressions.ts";
import { findCampaign } from "../campaigns.ts";
import { logForContact, markRecipientFailed, recipientById } from "../sending/recipients.ts";
import { resetTotals } from "../totals.ts";
import { addressOf, unsubscribeAddress } from "../unsubscribing/unsubscribe.ts";

export interface EmailOutcome {
  /** Resend's id of the email. */
  mail: string;
  /** The contact may have had another address when they were added. */
  to?: string[];
  /** "delivered", "opened", … */
  what: string;
  at: string;
  reason?: string;
  /** "Transient" means that the mailbox may accept emails later, for example because it is full now. */
  bounce?: string;
  /** True if each open and click is reported, false if only the last event is known. */
  isCounted?: boolean;
}

/** The earlier events that an event implies, because not all of them may be reported. */
const IMPLIED: Record<string, readonly ("delivered" | "opened" | "clicked")[]> = {
  delivered: ["delivered"],
  opened: ["delivered", "opened"],
  clicked: ["delivered", "opened", "clicked"],
};

export function saveOutcome(
  tx: Tx,
  { mail, to, what, at, reason, bounce, isCounted }: EmailOutcome,
): void {
  const message = tx.get<{
    id: string;
    recipient_id: string;
    step_id: string;
    last_event: string | null;
  }>(
    "SELECT id, recipient_id, step_id, last_event FROM campaign_messages WHERE outside_id = ? AND channel = 'email'",
    mail,
  );
  // Polling returns the same event each time.
  if (!isCounted && message?.last_event === what) return;
  const recipient = message && recipientById(tx, message.recipient_id);
  const campaign = recipient && findCampaign(tx, recipient.campaign_id);
  if (!recipient) return;
  const { id, contact_id, campaign_id } = recipient;
  tx.run("UPDATE campaign_messages SET last_event = ? WHERE id = ?", what, message.id);

  for (const step of IMPLIED[what] ?? []) {
    const isFirst =
      tx.run(
        `UPDATE campaign_recipients SET ${step}_at = ?1, updated_at = ?2,
           status = iif(status = 'sent', 'delivered', status)
         WHERE id = ?3 AND ${step}_at IS NULL`,
        at,
        tx.now,
        id,
      ) > 0;
    if (step === "delivered") continue;
    tx.run(
      `UPDATE campaign_messages SET ${step}_at = coalesce(${step}_at, ?) WHERE id = ?`,
      at,
      message.id,
    );
    const column = step === "opened" ? "open_count" : "click_count";
    if (isFirst || (isCounted && step === what)) {
      tx.run(`UPDATE campaign_recipients SET ${column} = ${column} + 1 WHERE id = ?`, id);
    }
    if (isFirst && campaign) logForContact(tx, campaign, contact_id, step);
  }
  const address = to?.[0] ?? addressOf(tx, id);
  const hasFailedBefore = ["bounced", "failed"].includes(recipient.status);
  if (!hasFailedBefore && (what === "failed" || bounce === "Transient")) {
    markRecipientFailed(tx, recipient, message.step_id, reason ?? "Resend could not send it.");
  } else if (!hasFailedBefore && (what === "bounced" || what === "suppressed")) {
    const failure_reason = reason ?? "The mail server of this address refused it.";
    update(tx, "campaign_recipients", id, { status: "bounced", bounced_at: at, failure_reason });
    if (campaign) logForContact(tx, campaign, contact_id, "bounced", { reason });
  }
  // If the kind of a bounce is unknown, nothing is decided yet. If it was permanent, Resend reports the next email as
  // suppressed.
  if (address && (what === "suppressed" || bounce === "Permanent"))
    suppress(tx, address, "bounced");
  if (what === "complained" && address) unsubscribeAddress(tx, { id, address }, "spam_complaint");
  resetTotals(tx, campaign_id);
}
