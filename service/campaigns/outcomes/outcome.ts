/** What Resend tells of a mail, noted with who got it. */
import { suppress } from "../../email/suppressions.ts";
import { type Tx, update } from "../../ground/store/account.ts";
import { findCampaign } from "../campaigns.ts";
import { failed, note, recipientById } from "../sending/recipients.ts";
import { countAnew } from "../totals.ts";
import { addressOf, leave } from "../unsubscribing/leaving.ts";

export interface Outcome {
  /** Resend's name for the mail. */
  mail: string;
  /** Where it went: the contact may have had another address when they joined. */
  to?: string[];
  /** "delivered", "opened", … */
  what: string;
  at: string;
  reason?: string;
  /** Of one that bounced, where it is told: a mailbox that is full now ("Transient") may have room tomorrow. */
  bounce?: string;
  /** Each open and click is told; otherwise only that there was one. */
  isCounted?: boolean;
}

/** Who opens a mail has got it, and who follows a link has opened it, also where only the last of these is told. */
const IMPLIED: Record<string, readonly ("delivered" | "opened" | "clicked")[]> = {
  delivered: ["delivered"],
  opened: ["delivered", "opened"],
  clicked: ["delivered", "opened", "clicked"],
};

export function noteOutcome(
  tx: Tx,
  { mail, to, what, at, reason, bounce, isCounted }: Outcome,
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
  // Who asks is told the same each time.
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
    if (isFirst && campaign) note(tx, campaign, contact_id, step);
  }
  const address = to?.[0] ?? addressOf(tx, id);
  const isKnown = ["bounced", "failed"].includes(recipient.status);
  if (!isKnown && (what === "failed" || bounce === "Transient")) {
    failed(tx, recipient, message.step_id, reason ?? "Resend could not send it.");
  } else if (!isKnown && (what === "bounced" || what === "suppressed")) {
    const failure_reason = reason ?? "The mail server of this address refused it.";
    update(tx, "campaign_recipients", id, { status: "bounced", bounced_at: at, failure_reason });
    if (campaign) note(tx, campaign, contact_id, "bounced", { reason });
  }
  // Where no bounce is explained, the next mail tells: Resend keeps it back from who refused the last one for good.
  if (address && (what === "suppressed" || bounce === "Permanent"))
    suppress(tx, address, "bounced");
  if (what === "complained" && address) leave(tx, { id, address }, "spam_complaint");
  countAnew(tx, campaign_id);
}
