/** Updates recipients after their text was sent, delivered or refused. Texts of campaigns are sent like all others. */
import type { SmsMessage } from "../../../domain/api/texts.ts";
import { listen } from "../../core/jobs/events.ts";
import type { Tx } from "../../core/store/account.ts";
import { update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { resetTotals } from "../totals.ts";
import { markCampaignStarted } from "./batches.ts";
import {
  markRecipientCancelled,
  markRecipientFailed,
  markRecipientSent,
  recipientById,
} from "./recipients.ts";
import { stepsOf } from "./steps.ts";

interface OpenText {
  id: string;
  campaign_id: string;
  recipient_id: string;
  step_id: string;
  sent_at: string | null;
  status: string;
  twilio_sid: string | null;
  error_message: string | null;
  problem_code: SmsMessage["problem_code"];
  deleted_at: string | null;
  /** 1 while it is unknown whether Twilio has the text, and a job is going to ask. */
  is_traced: 0 | 1;
}

const SELECT_TEXTS = `SELECT m.id, m.campaign_id, m.recipient_id, m.step_id, m.sent_at, t.status, t.twilio_sid, t.error_message,
    t.problem_code, t.deleted_at,
    EXISTS (SELECT 1 FROM jobs WHERE kind = 'texts.trace' AND key = t.id) AS is_traced
  FROM campaign_messages m JOIN sms_messages t ON t.id = m.text_id`;

/** Returns whether any texts are still on their way. */
export function updateFromTexts(tx: Tx, { id }: SentCampaign): boolean {
  const openTexts = tx.all<OpenText>(
    `${SELECT_TEXTS} WHERE m.campaign_id = ? AND m.sent_at IS NULL`,
    id,
  );
  return openTexts.filter((text) => !updateFromText(tx, text)).length > 0;
}

export const onTextChanged = listen(
  ["sms.sent", "sms.delivered", "sms.failed"],
  (tx, { entity_id }) => {
    const text = textOf(tx, entity_id);
    if (text) updateFromText(tx, text);
  },
  { wants: ({ entity_id }, db) => textOf(db, entity_id) },
);

const textOf = (db: Db, id: string) => db.get<OpenText>(`${SELECT_TEXTS} WHERE m.text_id = ?`, id);

/** Returns false while the text is still on its way. */
function updateFromText(tx: Tx, text: OpenText): boolean {
  const { id, campaign_id, recipient_id, step_id, twilio_sid, status } = text;
  const recipient = recipientById(tx, recipient_id);
  const campaign = findCampaign(tx, campaign_id);
  if (!recipient || !campaign) return true;
  if (text.is_traced) return false;
  if (status === "canceled" && text.deleted_at === null) {
    // Put the recipient back in the queue. The next run checks again who has opted out.
    tx.run("DELETE FROM campaign_messages WHERE id = ?", id);
    if (campaign.status === "sent")
      markRecipientCancelled(tx, recipient, "The campaign was stopped.");
    else if (!recipient.ended_at)
      update(tx, "campaign_recipients", recipient_id, { due_at: tx.now });
    return true;
  }
  // The user has deleted the text, or its contact.
  const isGone = text.deleted_at !== null && !twilio_sid;
  if (isGone || ["failed", "undelivered", "local"].includes(status)) {
    tx.run("DELETE FROM campaign_messages WHERE id = ?", id);
    const reason = text.error_message ?? "This text was not delivered.";
    markRecipientFailed(tx, recipient, step_id, reason, text.problem_code);
    return true;
  }
  if (!twilio_sid) return false;
  if (!text.sent_at) {
    const step = stepsOf(campaign).find((candidate) => candidate.id === step_id);
    update(tx, "campaign_messages", id, { sent_at: tx.now, outside_id: twilio_sid });
    if (step) markRecipientSent(tx, campaign, recipient, step);
    markCampaignStarted(tx, campaign);
  }
  if (status === "delivered") {
    update(tx, "campaign_recipients", recipient_id, { status, delivered_at: tx.now });
    resetTotals(tx, campaign_id);
  }
  return true;
}
