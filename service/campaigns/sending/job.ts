/** Sends a campaign in small portions, a few messages each second, until somebody pauses it. */
import { MINUTE_MS } from "../../../domain/durations.ts";
import type { JobHandler } from "../../core/jobs/jobs.ts";
import { Refusal } from "../../core/refusal.ts";
import { type Tx, update } from "../../core/store/account.ts";
import { timeAfter } from "../../core/store/times.ts";
import { waitIfSuspended } from "../../sending/suspended.ts";
import { applyAudienceChange } from "../audience/audience-change.ts";
import { enrol, needsEnrolling } from "../audience/enrol.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { markAlreadyReached } from "./already-reached.ts";
import { sendBatches } from "./batches.ts";
import { findObstacles, holdUpEmails, NO_OBSTACLES } from "./held-up.ts";
import { queueNextMessages, timeToNextText } from "./next-recipients.ts";
import { hasWaitedTooLong, pauseUntilConfirmed, waitForProvider } from "./provider-outage.ts";
import { correctDueTimes, pauseBroughtBack, sendSoon } from "./queue.ts";
import { pauseWithProblem } from "./recipients.ts";
import { stepsOf } from "./steps.ts";
import { hasBatches } from "./stored-batches.ts";
import { updateFromTexts } from "./texts.ts";

/** Milliseconds. Due jobs are looked for each second, so a campaign sends its next messages a second later. */
const NEXT_ROUND_MS = 500;

interface RefusalDetails {
  wait?: number;
  name?: string;
  unreached?: string;
}

export const sendJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload, job }) {
    const { id } = payload;
    const campaign = findCampaign(account, id);
    const isSending = campaign?.status === "sending";
    if (!isSending && !hasBatches(account, id)) return (tx) => followSentTexts(tx, id);
    const held = waitIfSuspended(
      { account, job, payload },
      campaign?.channel === "sms" ? "text" : "email",
    );
    if (held) return held;
    if (isSending && hasWaitedTooLong(account, account.now(), campaign)) {
      return (tx) => pauseUntilConfirmed(tx, id);
    }
    let obstacles = isSending ? await findObstacles(service, account, campaign) : NO_OBSTACLES;
    try {
      const outage = await findOutage(sendBatches(service, account, id, obstacles));
      const hasTexts = isSending && stepsOf(campaign).some(({ channel }) => channel === "sms");
      if (outage && !hasTexts) throw outage;
      if (!isSending) return (tx) => followSentTexts(tx, id);
      if (outage) obstacles = holdUpEmails(obstacles, campaign, outage);
      const now = account.now().getTime();
      await applyAudienceChange(account, id);
      if (needsEnrolling(campaign, now) && !(await enrol(account, campaign))) {
        return (tx) => restartIfSending(tx, id);
      }
      await markAlreadyReached(service, account, campaign);
      const waitUntil = queueNextMessages(service, account, campaign, obstacles);
      if (outage) throw outage;
      await sendBatches(service, account, id, obstacles);
      return (tx) => planNextRun(tx, id, waitUntil);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      // These errors don't end by themselves. For example, Resend was disconnected.
      const { wait = MINUTE_MS, name = "", unreached } = error.details as RefusalDetails;
      if (error.code !== "RESEND_FAILED" && !unreached)
        return (tx) => pauseWithProblem(tx, id, error.message);
      const retryEmailsIn = name.includes("quota") ? 60 * MINUTE_MS : wait;
      // If Resend's daily limit is reached, the other recipients get their emails on the
      // following days, as with the user's own limit.
      const isDailyLimit = name === "daily_quota_exceeded";
      return (tx) => {
        const nextTextIn = isSending ? timeToNextText(tx, campaign, obstacles) : Infinity;
        const retryIn = Math.min(retryEmailsIn, Math.max(nextTextIn, NEXT_ROUND_MS));
        waitForProvider(tx, id, error.message, { retryIn, isDailyLimit });
      };
    }
  },
  replan: correctDueTimes,
  broughtBack: pauseBroughtBack,
};

/** Returns the error if Resend takes no emails for now. The texts of a series go on meanwhile. */
async function findOutage(sending: Promise<void>): Promise<Refusal | undefined> {
  try {
    await sending;
    return undefined;
  } catch (error) {
    if (error instanceof Refusal && error.code === "RESEND_FAILED") return error;
    throw error;
  }
}

/** The campaign was changed while recipients were added, so the job starts again. */
function restartIfSending(tx: Tx, id: string): void {
  if (findCampaign(tx, id)?.status === "sending") sendSoon(tx, id);
}

/** Follows texts that were on their way when the campaign was paused or stopped. */
function followSentTexts(tx: Tx, id: string): void {
  const campaign = findCampaign(tx, id);
  if (campaign && updateFromTexts(tx, campaign)) sendSoon(tx, id, MINUTE_MS / 4);
}

function planNextRun(tx: Tx, id: string, waitUntil: string | undefined) {
  const campaign = findCampaign(tx, id);
  if (campaign?.status !== "sending") return followSentTexts(tx, id);
  if (campaign.stands_since) update(tx, "campaigns", id, { stands_since: null, problem: null });
  // This comes first, because a sent text decides when the next step is due.
  const isOnTheWay = updateFromTexts(tx, campaign);
  const due = nextDueAt(tx, id);
  const next = due && (waitUntil ?? due);
  if (next && waitUntil && !isOnTheWay) return sendSoon(tx, id, waitUntil);
  if (next && next <= tx.now) return sendSoon(tx, id, NEXT_ROUND_MS);
  const checkIn = isOnTheWay
    ? MINUTE_MS / 4
    : campaign.enrolment_mode === "ongoing"
      ? 5 * MINUTE_MS
      : null;
  if (checkIn === null) return next ? sendSoon(tx, id, next) : finish(tx, campaign);
  const checkAt = timeAfter(tx.now, checkIn);
  sendSoon(tx, id, next && next < checkAt ? next : checkAt);
}

const nextDueAt = (tx: Tx, id: string): string | null | undefined =>
  tx.get<{ due_at: string | null }>(
    `SELECT min(due_at) AS due_at FROM campaign_recipients
     WHERE campaign_id = ? AND due_at IS NOT NULL AND deleted_at IS NULL`,
    id,
  )?.due_at;

const finish = (tx: Tx, { id }: SentCampaign) =>
  update(tx, "campaigns", id, { status: "sent", problem: null, is_over: 1 });
