/** Starts, schedules, pauses, resumes and stops campaigns. If a request comes twice, it is done once. */
import {
  CAMPAIGN_TOO_LATE,
  type ResumeReply,
  type SendNowReply,
  type StopReply,
} from "../../../domain/api/campaigns/campaigns.ts";
import { type JobHandler, unschedule } from "../../core/jobs/jobs.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { timeAfter } from "../../core/store/times.ts";
import { previewAudience } from "../audience/reach.ts";
import {
  campaignById,
  findCampaign,
  hasBegun,
  NO_PROBLEM,
  type SentCampaign,
} from "../campaigns.ts";
import { forAllRecipients } from "./all-recipients.ts";
import { isTooLateToSend } from "./provider-outage.ts";
import { pauseBroughtBack, sendSoon, startAt } from "./queue.ts";
import { assertReady } from "./ready.ts";
import { cancelWaiting } from "./recipients.ts";
import { replanRecipients } from "./replan.ts";
import { firstChannel } from "./steps.ts";

export async function sendNow(
  service: Service,
  account: Account,
  id: string,
  seen?: string,
): Promise<SendNowReply> {
  const campaign = campaignById(account, id);
  if (campaign.status !== "sending") {
    assertNotSent(campaign);
    assertUnchanged(campaign, seen);
    await assertReady(service, account, campaign);
    await replanRecipients(account, id);
    account.write((tx) => startSending(tx, id));
  }
  return { queued: await countWaiting(account, campaign) };
}

function startSending(tx: Tx, id: string): void {
  const campaign = campaignById(tx, id);
  if (campaign.status === "sending") return;
  assertNotSent(campaign);
  unschedule(tx, "campaigns.start", id);
  update(tx, "campaigns", id, {
    status: "sending",
    ...NO_PROBLEM,
    stands_since: null,
    ...(campaign.problem_code === "STOOD_STILL" && { is_confirmed: 1 }),
  });
  sendSoon(tx, id);
}

/** Refuses to send a version that the user hasn't seen. */
function assertUnchanged({ updated_at }: SentCampaign, seen = updated_at): void {
  if (seen !== updated_at) {
    throw refuse("CHANGED", "Somebody else has changed this campaign since. Look at it first.");
  }
}

/** Counts the recipients who still get something. If the campaign hasn't started, counts its audience. */
async function countWaiting(db: Db, campaign: SentCampaign): Promise<number> {
  const { id, enrolled_at, audience_filter } = campaign;
  if (!enrolled_at) {
    return (await previewAudience(db, audience_filter ?? {}, firstChannel(campaign))).count;
  }
  return db.get<{ count: number }>(
    "SELECT count(*) AS count FROM campaign_recipients WHERE campaign_id = ? AND due_at IS NOT NULL",
    id,
  )?.count as number;
}

export async function scheduleCampaign(
  service: Service,
  account: Account,
  id: string,
  scheduled_at: string,
  seen?: string,
): Promise<void> {
  const campaign = campaignById(account, id);
  assertNotSent(campaign);
  assertUnchanged(campaign, seen);
  if (scheduled_at <= account.now().toISOString()) {
    throw refuse("INVALID_BODY", "This time has passed. Pick a later one.");
  }
  await assertReady(service, account, campaign);
  account.write((tx) => {
    assertNotSent(campaignById(tx, id));
    update(tx, "campaigns", id, {
      status: "scheduled",
      scheduled_at,
      ...NO_PROBLEM,
      written_at: null,
    });
    startAt(tx, id, scheduled_at);
  });
}

/** Starts a scheduled campaign. If it can't be sent any more, it is paused and shows the reason. */
export const startJob: JobHandler<{ id: string }> = {
  async run({ service, account, job, payload: { id } }) {
    const campaign = findCampaign(account, id);
    if (campaign?.status !== "scheduled") return;
    if (isTooLateToSend(campaign, account.now(), job.due_at)) {
      const problem = { problem: CAMPAIGN_TOO_LATE, problem_code: "TOO_LATE" };
      return (tx) => update(tx, "campaigns", id, { status: "paused", ...problem });
    }
    try {
      if (isBeingEdited(account.now().toISOString(), campaign))
        return (tx) => waitForEditor(tx, id);
      await assertReady(service, account, campaign);
      await replanRecipients(account, id);
      return (tx) => {
        const present = findCampaign(tx, id);
        if (present?.status !== "scheduled") return;
        // The message may have been edited meanwhile.
        if (isBeingEdited(tx.now, present)) waitForEditor(tx, id);
        else startSending(tx, id);
      };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return (tx) => update(tx, "campaigns", id, { status: "paused", problem: error.message });
    }
  },
  broughtBack: pauseBroughtBack,
};

/** The editor saves automatically, also in the middle of a sentence. */
const EDIT_PAUSE_MS = 5 * 60_000;
const BEING_EDITED =
  "Its message was changed after it was scheduled. It goes out once nobody has typed for five minutes.";

const isBeingEdited = (now: string, { written_at }: SentCampaign): boolean =>
  written_at !== null && written_at <= now && timeAfter(written_at, EDIT_PAUSE_MS) > now;

function waitForEditor(tx: Tx, id: string): void {
  tx.run("UPDATE campaigns SET problem = ? WHERE id = ?", BEING_EDITED, id);
  startAt(tx, id, timeAfter(campaignById(tx, id).written_at ?? tx.now, EDIT_PAUSE_MS));
}

export function pause(tx: Tx, id: string): void {
  const { status } = campaignById(tx, id);
  if (status === "paused") return;
  if (!["sending", "scheduled"].includes(status)) {
    throw refuse("CONFLICT", "This campaign isn't being sent.");
  }
  // Otherwise Home would say that the campaign paused itself.
  update(tx, "campaigns", id, { status: "paused", problem: null });
}

export async function resume(service: Service, account: Account, id: string): Promise<ResumeReply> {
  const campaign = campaignById(account, id);
  if (campaign.status !== "paused") throw refuse("CONFLICT", "This campaign isn't paused.");
  const { scheduled_at } = campaign;
  await assertReady(service, account, campaign);
  if (!scheduled_at || hasBegun(campaign)) {
    await replanRecipients(account, id);
    account.write((tx) => startSending(tx, id));
    return { status: "sending", sends_immediately: true, scheduled_at };
  }
  const sends_immediately = scheduled_at <= account.now().toISOString();
  account.write((tx) => {
    update(tx, "campaigns", id, { status: "scheduled", ...NO_PROBLEM });
    startAt(tx, id, sends_immediately ? tx.now : scheduled_at);
  });
  return { status: "scheduled", sends_immediately, scheduled_at };
}

const STOPPING = "This campaign is being stopped. If it stays like this, stop it once more.";

/** Pauses the campaign first, so that nothing is sent if this is interrupted. */
export async function stop(account: Account, id: string): Promise<StopReply> {
  account.write((tx) => {
    if (!["sending", "paused"].includes(campaignById(tx, id).status)) {
      throw refuse("CONFLICT", "This campaign isn't being sent.");
    }
    update(tx, "campaigns", id, { status: "paused", ...NO_PROBLEM, problem: STOPPING });
  });
  const cancelled = await forAllRecipients(account, id, (tx, rowIds) =>
    cancelWaiting(tx, id, rowIds),
  );
  return account.write((tx) => {
    // Recipients may have been added meanwhile, or the campaign was resumed.
    const cancelledSince = cancelWaiting(tx, id);
    update(tx, "campaigns", id, { status: "sent", ...NO_PROBLEM, is_over: 1 });
    // The job still has to follow messages that are on their way.
    sendSoon(tx, id);
    return { cancelled: cancelled.reduce((sum, count) => sum + count, cancelledSince) };
  });
}

function assertNotSent({ status }: SentCampaign): void {
  if (["draft", "scheduled", "paused"].includes(status)) return;
  throw refuse("CONFLICT", "This campaign has gone out already. Duplicate it to send it again.");
}
