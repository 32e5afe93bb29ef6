/** Sends a campaign a little at a time: each second the next few, as long as nobody pauses it. */
import { MINUTE_MS } from "../../../domain/durations.ts";
import { publicAddress } from "../../ground/http/public-address.ts";
import type { JobHandler } from "../../ground/jobs/jobs.ts";
import { Refusal } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { type Tx, update } from "../../ground/store/account.ts";
import { timeAfter } from "../../ground/store/times.ts";
import { heldBack } from "../../sending/suspended.ts";
import { enrol, needsEnrolling } from "../audience/enrol.ts";
import { followAudience } from "../audience/following.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { handOver } from "./batches.ts";
import { pauseBroughtBack, planAfterSetBack, sendSoon } from "./queue.ts";
import { recallSent } from "./recalled.ts";
import { halt } from "./recipients.ts";
import { askFirst, hasStoodLong, standStill, whyNotHeard, whyTextsWait } from "./standing.ts";
import { stepsOf } from "./steps.ts";
import { takeSome } from "./taking.ts";
import { settleTexts } from "./texts.ts";

/** Jobs are looked for each second, and one that is due by then sends the next few. */
const PACE = 500;

interface Passing {
  wait?: number;
  name?: string;
  unreached?: string;
}

export const sendJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload, job }) {
    const { id } = payload;
    const campaign = findCampaign(account, id);
    const isLeft = account.get("SELECT 1 FROM campaign_batches WHERE campaign_id = ? LIMIT 1", id);
    const isSending = campaign?.status === "sending";
    if (!isLeft && !isSending) return (tx) => followLast(tx, id);
    const held = heldBack(
      { account, job, payload },
      campaign?.channel === "sms" ? "text" : "email",
    );
    if (held) return held;
    if (isSending && hasStoodLong(account, account.now(), campaign)) {
      return (tx) => askFirst(tx, id);
    }
    const unheard =
      isSending && (await whyNotHeard(account, campaign, listenedTo(service, campaign)));
    const textsWait = isSending && whyTextsWait(account, id);
    if (textsWait) return (tx) => standStill(tx, id, textsWait, { lookAgain: MINUTE_MS });
    try {
      if (isLeft && unheard) throw unheard;
      await handOver(service, account, id);
      if (!isSending) return (tx) => followLast(tx, id);
      const now = account.now().getTime();
      await followAudience(account, id);
      if (needsEnrolling(campaign, now) && !(await enrol(account, campaign))) {
        return (tx) => beginAnew(tx, id);
      }
      await recallSent(service, account, campaign);
      const waits = takeSome(service, account, campaign, unheard || undefined);
      await handOver(service, account, id);
      return (tx) => goOn(tx, id, waits);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      // It doesn't pass by itself, as when Resend was disconnected.
      const { wait = MINUTE_MS, name = "", unreached } = error.details as Passing;
      if (error.code !== "RESEND_FAILED" && !unreached) return (tx) => halt(tx, id, error.message);
      const lookAgain = name.includes("quota") ? 60 * MINUTE_MS : wait;
      // Over the day's limit there, the others go on following days, as over the user's own.
      const goesTomorrow = name === "daily_quota_exceeded";
      return (tx) => standStill(tx, id, error.message, { lookAgain, goesTomorrow });
    }
  },
  replan: planAfterSetBack,
  broughtBack: pauseBroughtBack,
};

/** Who has replied may be left out, and who has said STOP is. Where no link reaches the service, people leave by a mail. */
function listenedTo(service: Service, campaign: SentCampaign): ("text" | "email")[] {
  const steps = stepsOf(campaign);
  const ways = new Set(steps.map(({ channel }) => channel));
  const countsAnswers = steps.some(({ skip }) => skip.reply || skip.status);
  const hearsMails = countsAnswers || (ways.has("email") && !publicAddress(service));
  return [
    ...(countsAnswers || ways.has("sms") ? (["text"] as const) : []),
    ...(hearsMails ? (["email"] as const) : []),
  ];
}

/** It was changed while people joined. */
function beginAnew(tx: Tx, id: string): void {
  if (findCampaign(tx, id)?.status === "sending") sendSoon(tx, id);
}

/** It was paused or stopped while texts were on their way. */
function followLast(tx: Tx, id: string): void {
  const campaign = findCampaign(tx, id);
  if (campaign && settleTexts(tx, campaign)) sendSoon(tx, id, MINUTE_MS / 4);
}

function goOn(tx: Tx, id: string, waits: string | undefined) {
  const campaign = findCampaign(tx, id);
  if (campaign?.status !== "sending") return followLast(tx, id);
  if (campaign.stands_since) update(tx, "campaigns", id, { stands_since: null, problem: null });
  // What has gone says when the next is due.
  const isOnTheWay = settleTexts(tx, campaign);
  const due = nextDueAt(tx, id);
  const next = due && (waits ?? due);
  if (next && waits && !isOnTheWay) return sendSoon(tx, id, waits);
  if (next && next <= tx.now) return sendSoon(tx, id, PACE);
  const look = isOnTheWay
    ? MINUTE_MS / 4
    : campaign.enrolment_mode === "ongoing"
      ? 5 * MINUTE_MS
      : null;
  if (look === null) return next ? sendSoon(tx, id, next) : finish(tx, campaign);
  const lookAt = timeAfter(tx.now, look);
  sendSoon(tx, id, next && next < lookAt ? next : lookAt);
}

const nextDueAt = (tx: Tx, id: string): string | null | undefined =>
  tx.get<{ due_at: string | null }>(
    `SELECT min(due_at) AS due_at FROM campaign_recipients
     WHERE campaign_id = ? AND due_at IS NOT NULL AND deleted_at IS NULL`,
    id,
  )?.due_at;

const finish = (tx: Tx, { id }: SentCampaign) =>
  update(tx, "campaigns", id, { status: "sent", problem: null, is_over: 1 });
