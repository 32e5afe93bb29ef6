/** Starting, planning, pausing and ending a campaign. Asked twice, each does it once. */
import {
  CAMPAIGN_TOO_LATE,
  type ResumeReply,
  type SendNowReply,
  type StopReply,
} from "../../../domain/api/campaigns/campaigns.ts";
import { type JobHandler, unschedule } from "../../ground/jobs/jobs.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, type Tx, update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { timeAfter } from "../../ground/store/times.ts";
import { previewAudience } from "../audience/reach.ts";
import { campaignById, findCampaign, NO_PROBLEM, type SentCampaign } from "../campaigns.ts";
import { everybody } from "./everybody.ts";
import { pauseBroughtBack, sendSoon, startAt } from "./queue.ts";
import { assertReady } from "./ready.ts";
import { dropWaiting } from "./recipients.ts";
import { planAnew } from "./replanning.ts";
import { isTooLateToGo } from "./standing.ts";
import { firstChannel } from "./steps.ts";

export async function sendNow(
  service: Service,
  account: Account,
  id: string,
  seen?: string,
): Promise<SendNowReply> {
  const campaign = campaignById(account, id);
  if (campaign.status !== "sending") {
    assertOpen(campaign);
    assertSeen(campaign, seen);
    await assertReady(service, account, campaign);
    await planAnew(account, id);
    account.write((tx) => begin(tx, id));
  }
  return { queued: await waitingFor(account, campaign) };
}

function begin(tx: Tx, id: string): void {
  const campaign = campaignById(tx, id);
  if (campaign.status === "sending") return;
  assertOpen(campaign);
  unschedule(tx, "campaigns.start", id);
  update(tx, "campaigns", id, {
    status: "sending",
    ...NO_PROBLEM,
    stands_since: null,
    ...(campaign.problem_code === "STOOD_STILL" && { is_confirmed: 1 }),
  });
  sendSoon(tx, id);
}

/** Nothing goes out that its user hasn't seen. */
function assertSeen({ updated_at }: SentCampaign, seen = updated_at): void {
  if (seen !== updated_at) {
    throw refuse("CHANGED", "Somebody else has changed this campaign since. Look at it first.");
  }
}

/** Who still gets something; of one that hasn't begun, whom it reaches. */
async function waitingFor(db: Db, campaign: SentCampaign): Promise<number> {
  const { id, enrolled_at, audience_filter } = campaign;
  if (!enrolled_at) {
    return (await previewAudience(db, audience_filter ?? {}, firstChannel(campaign))).count;
  }
  return db.get<{ count: number }>(
    "SELECT count(*) AS count FROM campaign_recipients WHERE campaign_id = ? AND due_at IS NOT NULL",
    id,
  )?.count as number;
}

export async function plan(
  service: Service,
  account: Account,
  id: string,
  scheduled_at: string,
  seen?: string,
): Promise<void> {
  const campaign = campaignById(account, id);
  assertOpen(campaign);
  assertSeen(campaign, seen);
  if (scheduled_at <= account.now().toISOString()) {
    throw refuse("INVALID_BODY", "This time has passed. Pick a later one.");
  }
  await assertReady(service, account, campaign);
  account.write((tx) => {
    assertOpen(campaignById(tx, id));
    update(tx, "campaigns", id, {
      status: "scheduled",
      scheduled_at,
      ...NO_PROBLEM,
      written_at: null,
    });
    startAt(tx, id, scheduled_at);
  });
}

/** Whatever has become wrong since it was planned stands with the campaign, and nothing is sent. */
export const startJob: JobHandler<{ id: string }> = {
  async run({ service, account, job, payload: { id } }) {
    const campaign = findCampaign(account, id);
    if (campaign?.status !== "scheduled") return;
    if (isTooLateToGo(campaign, account.now(), job.due_at)) {
      const problem = { problem: CAMPAIGN_TOO_LATE, problem_code: "TOO_LATE" };
      return (tx) => update(tx, "campaigns", id, { status: "paused", ...problem });
    }
    try {
      if (isBeingWritten(account.now().toISOString(), campaign))
        return (tx) => waitForWriter(tx, id);
      await assertReady(service, account, campaign);
      await planAnew(account, id);
      return (tx) => {
        const present = findCampaign(tx, id);
        if (present?.status !== "scheduled") return;
        // Somebody may have typed on meanwhile.
        if (isBeingWritten(tx.now, present)) waitForWriter(tx, id);
        else begin(tx, id);
      };
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return (tx) => update(tx, "campaigns", id, { status: "paused", problem: error.message });
    }
  },
  broughtBack: pauseBroughtBack,
};

/** The editor saves by itself, also half a sentence. */
const UNTIL_WRITTEN = 5 * 60_000;
const BEING_WRITTEN =
  "Its message was changed after it was scheduled. It goes out once nobody has typed for five minutes.";

const isBeingWritten = (now: string, { written_at }: SentCampaign): boolean =>
  written_at !== null && written_at <= now && timeAfter(written_at, UNTIL_WRITTEN) > now;

function waitForWriter(tx: Tx, id: string): void {
  tx.run("UPDATE campaigns SET problem = ? WHERE id = ?", BEING_WRITTEN, id);
  startAt(tx, id, timeAfter(campaignById(tx, id).written_at ?? tx.now, UNTIL_WRITTEN));
}

export function pause(tx: Tx, id: string): void {
  const { status } = campaignById(tx, id);
  if (status === "paused") return;
  if (!["sending", "scheduled"].includes(status)) {
    throw refuse("CONFLICT", "This campaign isn't being sent.");
  }
  // That it waited for its writer is over.
  const problem = status === "scheduled" ? { problem: null } : {};
  update(tx, "campaigns", id, { status: "paused", ...problem });
}

export async function resume(service: Service, account: Account, id: string): Promise<ResumeReply> {
  const campaign = campaignById(account, id);
  if (campaign.status !== "paused") throw refuse("CONFLICT", "This campaign isn't paused.");
  const { scheduled_at, send_started_at, enrolled_at } = campaign;
  await assertReady(service, account, campaign);
  if (send_started_at || enrolled_at || !scheduled_at) {
    await planAnew(account, id);
    account.write((tx) => begin(tx, id));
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

/** It stands still at once, and however this is cut off, it goes on only if somebody resumes it. */
export async function stop(account: Account, id: string): Promise<StopReply> {
  account.write((tx) => {
    if (!["sending", "paused"].includes(campaignById(tx, id).status)) {
      throw refuse("CONFLICT", "This campaign isn't being sent.");
    }
    update(tx, "campaigns", id, { status: "paused", ...NO_PROBLEM, problem: STOPPING });
  });
  const dropped = await everybody(account, id, (tx, some) => dropWaiting(tx, id, some));
  return account.write((tx) => {
    // Somebody may have joined, or resumed it, meanwhile.
    const others = dropWaiting(tx, id);
    update(tx, "campaigns", id, { status: "sent", ...NO_PROBLEM, is_over: 1 });
    // For what is on its way, if anything is.
    sendSoon(tx, id);
    return { cancelled: dropped.reduce((sum, count) => sum + count, others) };
  });
}

function assertOpen({ status }: SentCampaign): void {
  if (["draft", "scheduled", "paused"].includes(status)) return;
  throw refuse("CONFLICT", "This campaign has gone out already. Duplicate it to send it again.");
}
