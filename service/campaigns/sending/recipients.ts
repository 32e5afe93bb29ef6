/** What becomes of one recipient: a message went out, was left out, or won't go. */
import type { CampaignRecipient } from "../../../domain/api/campaigns/recipients.ts";
import { type Tx, update } from "../../ground/store/account.ts";
import { change } from "../../ground/store/change.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { timeAfter } from "../../ground/store/times.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { countAnew } from "../totals.ts";
import { AMONG } from "./everybody.ts";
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
  /** Nothing more goes to them. */
  ended_at: string | null;
  failed_step: string | null;
}

type Row = Omit<Recipient, "done"> & { done: string };

const COLUMNS = `id, campaign_id, contact_id, status, variant_id, done, last_at, due_at, joined_in, created_at,
  sent_at, replied_at, unsubscribed_at, ended_at, failed_step`;

const read = ({ done, ...row }: Row): Recipient => ({ ...row, done: JSON.parse(done) });

export function recipientById(db: Db, id: string): Recipient | undefined {
  const row = db.get<Row>(
    `SELECT ${COLUMNS} FROM campaign_recipients WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
  return row && read(row);
}

export const dueRecipients = (db: Db, campaign: string, now: string, most: number): Recipient[] =>
  db
    .all<Row>(
      `SELECT ${COLUMNS} FROM campaign_recipients
       WHERE campaign_id = ? AND due_at <= ? AND deleted_at IS NULL ORDER BY due_at, rowid LIMIT ?`,
      campaign,
      now,
      BigInt(most),
    )
    .map(read);

/** The first who gets a text next, and when. */
export function nextForText(db: Db, campaign: SentCampaign): Recipient | undefined {
  const steps = stepsOf(campaign);
  if (steps.every(({ channel }) => channel === "email")) return;
  const waiting = "campaign_id = ? AND due_at IS NOT NULL AND deleted_at IS NULL";
  const stands = db
    .all<{ done: string }>(
      `SELECT DISTINCT done FROM campaign_recipients WHERE ${waiting}`,
      campaign.id,
    )
    .filter(({ done }) => nextStep(steps, JSON.parse(done))?.channel === "sms");
  const row = db.get<Row>(
    `SELECT ${COLUMNS} FROM campaign_recipients
     WHERE ${waiting} AND done IN (SELECT value FROM json_each(?)) ORDER BY due_at, rowid LIMIT 1`,
    campaign.id,
    JSON.stringify(stands.map(({ done }) => done)),
  );
  return row && read(row);
}

/** When the step after these is due, from when the one before it was. */
function nextDue(steps: Step[], done: string[], from: string): string | null {
  const next = nextStep(steps, done);
  return next ? timeAfter(from, next.delay * 1_000) : null;
}

/** Somebody has taken the message. A text stands in its contact's history by itself, a mail by its subject. */
export function went(
  tx: Tx,
  campaign: SentCampaign,
  recipient: Recipient,
  step: Step,
  subject?: string,
): void {
  goOn(tx, campaign, recipient, step.id, {
    status: "sent",
    sent_at: tx.now,
    step_index: step.index,
    failed_at: null,
    failure_reason: null,
    problem_code: null,
    failed_step: null,
  });
  countAnew(tx, campaign.id);
  const { index: step_index, channel } = step;
  note(tx, campaign, recipient.contact_id, "sent", { channel, step_index, preview: subject });
}

/** Only this one: the next comes in its time. */
export const leaveOut = (tx: Tx, campaign: SentCampaign, recipient: Recipient, step: Step): void =>
  goOn(tx, campaign, recipient, step.id);

/** The same, and it can be tried again. */
export function failed(
  tx: Tx,
  recipient: Recipient,
  step: string,
  failure_reason: string,
  problem_code: CampaignRecipient["problem_code"] = null,
): void {
  const campaign = findCampaign(tx, recipient.campaign_id);
  const failure = { status: "failed", failed_at: tx.now, failure_reason, problem_code };
  if (campaign) goOn(tx, campaign, recipient, step, { ...failure, failed_step: step });
  countAnew(tx, recipient.campaign_id);
}

/** The step is behind them. What is planned already stays so: news of a step may come late. */
function goOn(
  tx: Tx,
  campaign: SentCampaign,
  recipient: Recipient,
  step: string,
  fields: Parameters<typeof update>[3] = {},
): void {
  const { id, ended_at } = recipient;
  const isNews = !recipient.done.includes(step);
  const done = [...new Set([...recipient.done, step])];
  update(tx, "campaign_recipients", id, {
    ...fields,
    ...(isNews && {
      done: JSON.stringify(done),
      last_at: tx.now,
      due_at: ended_at || campaign.is_over ? null : nextDue(stepsOf(campaign), done, tx.now),
    }),
  });
}

export const cancelled = (tx: Tx, recipient: Recipient, failure_reason: string): void =>
  end(tx, recipient, recipient.sent_at ? {} : { status: "cancelled", failure_reason });

export const unsubscribed = (tx: Tx, recipient: Recipient): void =>
  end(tx, recipient, { status: "unsubscribed", unsubscribed_at: tx.now });

/** Nothing more goes to them. */
function end(tx: Tx, { id, campaign_id }: Recipient, fields: Parameters<typeof update>[3]): void {
  update(tx, "campaign_recipients", id, { ...fields, due_at: null, ended_at: tx.now });
  countAnew(tx, campaign_id);
}

/** Until the user has mended what keeps it. */
export const halt = (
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

const TRIED_AGAIN = "status = 'queued' AND failed_step IS NOT NULL";

/** Answers how many still waited for something. */
export function dropWaiting(tx: Tx, campaign: string, some?: string): number {
  countAnew(tx, campaign);
  return tx.run(
    `UPDATE campaign_recipients SET due_at = NULL, updated_at = ?3,
       failed_at = iif(${TRIED_AGAIN}, ?3, failed_at),
       failure_reason = iif(${TRIED_AGAIN}, 'The campaign was stopped before it was tried again.', failure_reason),
       status = CASE WHEN ${TRIED_AGAIN} THEN 'failed'
         WHEN status = 'queued' AND sent_at IS NULL THEN 'cancelled' ELSE status END
     WHERE ${some ? AMONG : "campaign_id = ?1"} AND due_at IS NOT NULL`,
    campaign,
    some,
    tx.now,
  );
}

/** In the contact's history. */
export function note(
  tx: Tx,
  { id, name, content }: Pick<SentCampaign, "id" | "name" | "content">,
  contact_id: string | null,
  what: "sent" | "opened" | "clicked" | "bounced" | "replied" | "unsubscribed",
  more: object = {},
): void {
  if (!contact_id) return;
  const newsletter = content.kind === "newsletter";
  const metadata = { contact_id, campaign_id: id, campaign_name: name, newsletter, ...more };
  change(tx, { entity: "contact", id: contact_id, action: `campaign_${what}`, metadata });
}
