/** Sends a campaign a little at a time: each second the next few, as long as nobody pauses it. */
import type { JobHandler } from "../../ground/jobs/jobs.ts";
import { Refusal } from "../../ground/refusal.ts";
import { ASKED_AGAIN_AFTER, hasHeard } from "../../ground/sending/heard.ts";
import { heldBack } from "../../ground/sending/suspended.ts";
import { type Tx, update } from "../../ground/store/account.ts";
import { timeAfter } from "../../ground/store/times.ts";
import { enrol, needsEnrolling } from "../audience/enrol.ts";
import { findCampaign, type SentCampaign } from "../campaigns.ts";
import { handOver } from "./batches.ts";
import { pauseBroughtBack, sendSoon } from "./queue.ts";
import { halt } from "./recipients.ts";
import { stepsOf } from "./steps.ts";
import { takeSome } from "./taking.ts";
import { settleTexts } from "./texts.ts";

/** Jobs are looked for each second, and one that is due by then sends the next few. */
const PACE = 500;
const MINUTE = 60_000;

export const sendJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload, job }) {
    const { id } = payload;
    const campaign = findCampaign(account, id);
    const isLeft = account.get("SELECT 1 FROM campaign_batches WHERE campaign_id = ? LIMIT 1", id);
    if (!isLeft && campaign?.status !== "sending") return;
    const held = heldBack(
      { account, job, payload },
      campaign?.channel === "sms" ? "text" : "email",
    );
    if (held) return held;
    if (campaign && !(await hasHeard(account, listenedTo(campaign)))) {
      return (tx) => sendSoon(tx, id, ASKED_AGAIN_AFTER);
    }
    try {
      await handOver(service, account, id);
      if (campaign?.status !== "sending") return;
      const now = account.now().getTime();
      if (needsEnrolling(campaign, now)) await enrol(account, campaign);
      const waits = takeSome(service, account, campaign);
      await handOver(service, account, id);
      return (tx) => goOn(tx, id, waits);
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      // It doesn't pass by itself, as when Resend was disconnected.
      if (error.code !== "RESEND_FAILED") return (tx) => halt(tx, id, error.message);
      const { wait = MINUTE, name = "" } = error.details as { wait?: number; name?: string };
      return (tx) => {
        update(tx, "campaigns", id, { problem: error.message });
        sendSoon(tx, id, name.includes("quota") ? 60 * MINUTE : wait);
      };
    }
  },
  broughtBack: pauseBroughtBack,
};

/** Who has replied may be left out, and who has said STOP is. */
function listenedTo(campaign: SentCampaign): ("text" | "email")[] {
  const steps = stepsOf(campaign);
  if (steps.some(({ skip }) => skip.reply || skip.status)) return ["text", "email"];
  return steps.some(({ channel }) => channel === "sms") ? ["text"] : [];
}

function goOn(tx: Tx, id: string, waits: string | undefined) {
  const campaign = findCampaign(tx, id);
  if (campaign?.status !== "sending") return;
  // What has gone says when the next is due.
  const isOnTheWay = settleTexts(tx, campaign);
  if (waits && !isOnTheWay) return sendSoon(tx, id, waits);
  const next = waits ?? nextDueAt(tx, id);
  if (next && next <= tx.now) return sendSoon(tx, id, PACE);
  const look = isOnTheWay ? MINUTE / 4 : campaign.enrolment_mode === "ongoing" ? 5 * MINUTE : null;
  if (look === null) return next ? sendSoon(tx, id, next) : finish(tx, campaign);
  const lookAt = timeAfter(tx.now, look);
  sendSoon(tx, id, next && next < lookAt ? next : lookAt);
}

const nextDueAt = (tx: Tx, id: string): string | null | undefined =>
  tx.get<{ due_at: string | null }>(
    "SELECT min(due_at) AS due_at FROM campaign_recipients WHERE campaign_id = ? AND deleted_at IS NULL",
    id,
  )?.due_at;

const finish = (tx: Tx, { id }: SentCampaign) =>
  update(tx, "campaigns", id, { status: "sent", problem: null });
