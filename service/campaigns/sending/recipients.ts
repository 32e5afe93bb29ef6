/** Updates a recipient after a message was sent, was skipped, or won't be sent. */
import type { CampaignRecipient } from "../../../domain/api/campaigns/recipients.ts";
import { type Tx, update } from "../../core/store/account.ts";
import { recordChange } from "../../core/store/change.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { timeAfter } from "../../core/store/times.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { resetTotals } from "../totals.ts";
import { IN_CHUNK } from "./all-recipients.ts";
import { nextStep, type Step, stepsOf } from "./steps.ts";

export interface Recipient {
  id: string;
  campaign_id: string;
  contact_id: string | null;
  status: string;
  variant_id: string | null;
  done: string[];
  last_at: string | null;
  due_at: string | null;
  joined_in: string | null;
  created_at: string;
  sent_at: string | null;
  replied_at: string | null;
  unsubscribed_at: string | null;
  /** Set if they get nothing more. */
  ended_at: string | null;
  failed_step: string | null;
}

type Row = Omit<Recipient, "done"> & { done: string };

const COLUMNS = `id, campaign_id, contact_id, status, variant_id, done, last_at, due_at, joined_in, created_at,
  sent_at, replied_at, unsubscribed_at, ended_at, failed_step`;

const toRecipient = ({ done, ...row }: Row): Recipient => ({ ...row, done: JSON.parse(done) });

export function recipientById(db: Db, id: string): Recipient | undefined {
  const row = db.get<Row>(
    `SELECT ${COLUMNS} FROM campaign_recipients WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
  return row && toRecipient(row);
}

export const dueRecipients = (db: Db, campaign: string, now: string, limit: number): Recipient[] =>
  db
    .all<Row>(
      `SELECT ${COLUMNS} FROM campaign_recipients
       WHERE campaign_id = ? AND due_at <= ? AND deleted_at IS NULL ORDER BY due_at, rowid LIMIT ?`,
      campaign,
      now,
      BigInt(limit),
    )
    .map(toRecipient);

/** Returns the recipient whose next step is a text and is due first. */
export function nextTextRecipient(db: Db, campaign: SentCampaign): Recipient | undefined {
  const steps = stepsOf(campaign);
  if (steps.every(({ channel }) => channel === "email")) return;
  const waiting = "campaign_id = ? AND due_at IS NOT NULL AND deleted_at IS NULL";
  const doneSteps = db
    .all<{ done: string }>(
      `SELECT DISTINCT done FROM campaign_recipients WHERE ${waiting}`,
      campaign.id,
    )
    .filter(({ done }) => nextStep(steps, JSON.parse(done))?.channel === "sms");
  const row = db.get<Row>(
    `SELECT ${COLUMNS} FROM campaign_recipients
     WHERE ${waiting} AND done IN (SELECT value FROM json_each(?)) ORDER BY due_at, rowid LIMIT 1`,
    campaign.id,
    JSON.stringify(doneSteps.map(({ done }) => done)),
  );
  return row && toRecipient(row);
}

/** Returns when the next step is due, counted from the time of the last one. */
function nextDue(steps: Step[], done: string[], from: string): string | null {
  const next = nextStep(steps, done);
  return next ? timeAfter(from, next.delay * 1_000) : null;
}

/**
 * Call this when the provider has accepted the message. The contact's history shows texts anyway, and emails by this
 * entry with their subject.
 */
export function markRecipientSent(
  tx: Tx,
  campaign: SentCampaign,
  recipient: Recipient,
  step: Step,
  subject?: string,
): void {
  finishStep(tx, campaign, recipient, step.id, {
    status: "sent",
    sent_at: tx.now,
    step_index: step.index,
    failed_at: null,
    failure_reason: null,
    problem_code: null,
    failed_step: null,
  });
  resetTotals(tx, campaign.id);
  const { index: step_index, channel } = step;
  logForContact(tx, campaign, recipient.contact_id, "sent", {
    channel,
    step_index,
    preview: subject,
  });
}

export const skipStep = (tx: Tx, campaign: SentCampaign, recipient: Recipient, step: Step): void =>
  finishStep(tx, campaign, recipient, step.id);

/** Marks a message as failed. The user can send it again, and the next steps still follow. */
export function markRecipientFailed(
  tx: Tx,
  recipient: Recipient,
  step: string,
  failure_reason: string,
  problem_code: CampaignRecipient["problem_code"] = null,
): void {
  const campaign = findCampaign(tx, recipient.campaign_id);
  const failure = { status: "failed", failed_at: tx.now, failure_reason, problem_code };
  if (campaign) finishStep(tx, campaign, recipient, step, { ...failure, failed_step: step });
  resetTotals(tx, recipient.campaign_id);
}

/**
 * Marks a step as done and plans the next one. If the step is done already, the plan stays, because reports may arrive
 * late.
 */
function finishStep(
  tx: Tx,
  campaign: SentCampaign,
  recipient: Recipient,
  step: string,
  fields: Parameters<typeof update>[3] = {},
): void {
  const { id, ended_at } = recipient;
  const isNew = !recipient.done.includes(step);
  const done = [...new Set([...recipient.done, step])];
  update(tx, "campaign_recipients", id, {
    ...fields,
    ...(isNew && {
      done: JSON.stringify(done),
      last_at: tx.now,
      due_at: ended_at || campaign.is_over ? null : nextDue(stepsOf(campaign), done, tx.now),
    }),
  });
}

export const markRecipientCancelled = (
  tx: Tx,
  recipient: Recipient,
  failure_reason: string,
): void =>
  endRecipient(tx, recipient, recipient.sent_at ? {} : { status: "cancelled", failure_reason });

/** Lets a recipient who was removed from the campaign get the messages that are still missing. */
export function continueRecipient(
  tx: Tx,
  campaign: SentCampaign,
  { id, done, last_at }: Recipient,
): void {
  const due_at = nextDue(stepsOf(campaign), done, last_at ?? tx.now);
  update(tx, "campaign_recipients", id, { ended_at: null, due_at });
}

export const markRecipientUnsubscribed = (tx: Tx, recipient: Recipient): void =>
  endRecipient(tx, recipient, { status: "unsubscribed", unsubscribed_at: tx.now });

function endRecipient(
  tx: Tx,
  { id, campaign_id }: Recipient,
  fields: Parameters<typeof update>[3],
): void {
  update(tx, "campaign_recipients", id, { ...fields, due_at: null, ended_at: tx.now });
  resetTotals(tx, campaign_id);
}

/** Pauses the campaign until the user has fixed the problem. */
export const pauseWithProblem = (
  tx: Tx,
  campaign: string,
  problem: string,
  code: SentCampaign["problem_code"] = null,
): void => {
  tx.run(
    "UPDATE campaigns SET status = 'paused', problem = ?, problem_code = ? WHERE id = ? AND status = 'sending'",
    problem,
    code,
    campaign,
  );
};

const IS_RETRY = "status = 'queued' AND failed_step IS NOT NULL";

/** Cancels all waiting messages. Returns how many there were. */
export function cancelWaiting(tx: Tx, campaign: string, rowIds?: string): number {
  resetTotals(tx, campaign);
  return tx.run(
    `UPDATE campaign_recipients SET due_at = NULL, updated_at = ?3,
       failed_at = iif(${IS_RETRY}, ?3, failed_at),
       failure_reason = iif(${IS_RETRY}, 'The campaign was stopped before it was tried again.', failure_reason),
       status = CASE WHEN ${IS_RETRY} THEN 'failed'
         WHEN status = 'queued' AND sent_at IS NULL THEN 'cancelled' ELSE status END
     WHERE ${rowIds ? IN_CHUNK : "campaign_id = ?1"} AND due_at IS NOT NULL`,
    campaign,
    rowIds,
    tx.now,
  );
}

export function logForContact(
  tx: Tx,
  { id, name, content }: Pick<SentCampaign, "id" | "name" | "content">,
  contact_id: string | null,
  what: "sent" | "opened" | "clicked" | "bounced" | "replied" | "unsubscribed",
  more: object = {},
): void {
  if (!contact_id) return;
  const newsletter = content.kind === "newsletter";
  const metadata = { contact_id, campaign_id: id, campaign_name: name, newsletter, ...more };
  recordChange(tx, { entity: "contact", id: contact_id, action: `campaign_${what}`, metadata });
}
