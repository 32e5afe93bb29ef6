/** Reads, creates and changes campaigns. The folder `sending/` sends them. */
import { randomUUID } from "node:crypto";
import { type AudienceFilter, rulesOf } from "../../domain/api/campaigns/audience.ts";
import type {
  Campaign,
  CampaignBody,
  CampaignChanges,
} from "../../domain/api/campaigns/campaigns.ts";
import { EDITABLE_STATUSES } from "../../domain/api/campaigns/campaigns.ts";
import { isSame, mergeChanges } from "../../domain/changes.ts";
import type { ProblemCode } from "../../domain/problems.ts";
import { assertNoConflict } from "../core/records/changes.ts";
import { problemOf, renameUses, stopUses } from "../core/records/uses.ts";
import { refuse } from "../core/refusal.ts";
import { insert, softDelete, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { totalsOf } from "./totals.ts";

type JsonColumn = "content" | "steps" | "ab_test_config" | "audience_filter" | "sending_window";
type CountedField = "totals" | "goes_on_at";

interface InternalFields {
  enrolled_at: string | null;
  is_tracked: 0 | 1;
  /** Set while the provider accepts no messages: since when (`sending/provider-outage.ts`). */
  stands_since: string | null;
  /** When its message was last changed after it was scheduled. */
  written_at: string | null;
  /** 1 if the campaign was stopped or has finished. Then only failed messages can be sent again. */
  is_over: 0 | 1;
  /** 1 if the user has resumed the campaign after it stood still for half a day. It waits no second day for replies. */
  is_confirmed: 0 | 1;
  problem_code: Extract<ProblemCode, "TOO_LATE" | "STOOD_STILL"> | null;
}

/** Pass this to `update` when a campaign is scheduled or started, because its problems are solved then. */
export const NO_PROBLEM = { problem: null, problem_code: null, missing: null };

interface CampaignRow extends Omit<Campaign, JsonColumn | CountedField>, InternalFields {
  missing: string | null;
  audience_before: string | null;
  content: string;
  steps: string;
  ab_test_config: string | null;
  audience_filter: string | null;
  sending_window: string | null;
  totals: string | null;
  known_steps: string | null;
}

export interface SentCampaign extends Omit<Campaign, CountedField>, InternalFields {
  /** The ids of the steps when the campaign last continued. Steps that were added since are only for new recipients. */
  known_steps: string[] | null;
  /** Set until the recipients have been updated after a change (`audience/audience-change.ts`). */
  audience_before: AudienceFilter | null;
}

/** A finished campaign adds nobody, also while one of its messages is sent again. */
export const ENROLMENT_MODE = "iif(is_over, 'once', enrolment_mode) AS enrolment_mode";

const COLUMNS = `id, name, channel, status, send_mode, ${ENROLMENT_MODE}, content, steps, ab_test_config,
  audience_filter, sending_window, scheduled_at, send_started_at, updated_at, problem, enrolled_at, is_tracked, known_steps,
  stands_since, written_at, is_over, is_confirmed, audience_before, problem_code, missing`;

export function findCampaign(db: Db, id: string): SentCampaign | undefined {
  const stored = db.get<CampaignRow & { user_id: string }>(
    `SELECT user_id, ${COLUMNS} FROM campaigns WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
  if (!stored) return undefined;
  const { user_id, missing, ...row } = stored;
  const read = (json: string | null) =>
    json && JSON.parse(json.replace(PICTURE_ACCOUNT, `/images/${user_id}/`));
  return {
    ...row,
    problem: problemOf(stored),
    content: read(row.content),
    steps: read(row.steps),
    ab_test_config: read(row.ab_test_config),
    audience_filter: read(row.audience_filter),
    sending_window: read(row.sending_window),
    known_steps: read(row.known_steps),
    audience_before: read(row.audience_before),
  };
}

/** Finds the account id in the addresses of pictures. In a campaign from a backup this is the former account. */
const PICTURE_ACCOUNT = /(?<=")\/images\/[\w-]+\/(?=[\w-]+\\*")/g;

export function campaignById(db: Db, id: string): SentCampaign {
  const campaign = findCampaign(db, id);
  if (!campaign) throw refuse("NOT_FOUND", "This campaign is no longer there.");
  return campaign;
}

/** Returns whether a paused campaign goes on when it is resumed. Otherwise its schedule was cancelled before it began. */
export const hasBegun = ({ send_started_at, enrolled_at, scheduled_at }: SentCampaign): boolean =>
  Boolean(send_started_at || enrolled_at || !scheduled_at);

/** Returns whether people who are added now wait for their first message until the campaign is resumed. */
export const letsPeopleWait = (campaign: SentCampaign): boolean =>
  campaign.enrolment_mode === "ongoing" && campaign.status === "paused" && hasBegun(campaign);

export function loadCampaign(db: Db, id: string): Campaign {
  const { enrolled_at, is_tracked, known_steps, stands_since, written_at, is_over, ...shown } =
    campaignById(db, id);
  const { audience_before, is_confirmed, problem_code, ...campaign } = shown;
  const goes_on_at = campaign.status === "sending" ? nextMessageAt(db, id) : null;
  return { ...campaign, totals: totalsOf(db, id), goes_on_at };
}

/** Returns when the next message is due, but no time before the next run of the job. */
const nextMessageAt = (db: Db, id: string): string | null =>
  db.get<{ at: string | null }>(
    `SELECT max(j.due_at, (SELECT min(due_at) FROM campaign_recipients WHERE campaign_id = ?1 AND due_at IS NOT NULL)) AS at
     FROM jobs j WHERE j.kind = 'campaigns.send' AND j.key = ?1`,
    id,
  )?.at ?? null;

export function createCampaign(tx: Tx, body: CampaignBody): string {
  const usual = { name: "Untitled campaign", channel: "email" };
  return insert(tx, "campaigns", { ...usual, ...columnsOf(body) });
}

export function updateCampaign(tx: Tx, id: string, changes: CampaignChanges): void {
  const campaign = campaignById(tx, id);
  const { before: formerValues, ...body } = keepAddedContacts(campaign, changes);
  const { status } = campaign;
  if (!EDITABLE_STATUSES.includes(status)) {
    throw refuse(
      "CONFLICT",
      status === "sending"
        ? "This campaign is being sent. Pause it to change it."
        : "This campaign has gone out and can't be changed any more. Duplicate it instead.",
    );
  }
  assertNoConflict(campaign, body, formerValues);
  if (body.name) renameUses(tx, "campaigns", id, body.name);
  // The versions of a test are assigned when recipients are added.
  const hasNewAudience = body.audience_filter !== undefined || body.channel !== undefined;
  update(tx, "campaigns", id, {
    ...columnsOf(body),
    // After this change, the campaign continues only if the user resumes it.
    stopped_in: null,
    ...(body.audience_filter && { missing: null }),
    ...(status === "scheduled" && changesMessage(body) && { written_at: tx.now }),
    ...(status !== "draft" &&
      hasNewAudience && {
        enrolled_at: null,
        audience_before: JSON.stringify(campaign.audience_filter ?? {}),
      }),
  });
}

/** Workflows may add contacts while the user chooses other rules for the audience. */
function keepAddedContacts({ audience_filter: now }: SentCampaign, changes: CampaignChanges) {
  const { audience_filter: next, before } = changes;
  const seen = before?.audience_filter;
  if (!next || !seen || !isSame(rulesOf(now), rulesOf(seen))) return changes;
  const contacts = [now, next, seen].map((filter) => filter?.include_contacts ?? []);
  const [ofNow = [], ofNext = [], ofSeen = []] = contacts;
  const { value: include_contacts } = mergeChanges(ofNow, ofNext, ofSeen);
  return {
    ...changes,
    audience_filter: { ...next, ...(include_contacts.length > 0 && { include_contacts }) },
    before: { ...before, audience_filter: now },
  };
}

const changesMessage = ({ content, steps, ab_test_config }: CampaignBody): boolean =>
  [content, steps, ab_test_config].some((part) => part !== undefined);

export function deleteCampaign(tx: Tx, id: string): void {
  stopUses(tx, "campaigns", id);
  if (!softDelete(tx, "campaigns", id)) campaignById(tx, id);
}

/** The copy of an ongoing campaign gets the rules of its audience, but not the contacts that workflows have added. */
export function duplicateCampaign(tx: Tx, id: string, changes: CampaignBody = {}): string {
  const { name, channel, send_mode, content, steps, ...more } = campaignById(tx, id);
  const { enrolment_mode } = tx.get(
    "SELECT enrolment_mode FROM campaigns WHERE id = ?",
    id,
  ) as Pick<Campaign, "enrolment_mode">;
  const { ab_test_config, audience_filter, sending_window } = more;
  const { include_contacts, ...rules } = audience_filter ?? {};
  return createCampaign(tx, {
    name: `${name} (copy)`.slice(0, 200),
    channel,
    send_mode,
    enrolment_mode,
    content,
    steps: steps.map(({ id: _, ...step }) => step),
    ab_test_config,
    audience_filter: audience_filter && enrolment_mode === "ongoing" ? rules : audience_filter,
    sending_window,
    ...changes,
  });
}

function columnsOf({ content, steps, ...body }: CampaignBody) {
  const json = (value: object | null | undefined) => value && JSON.stringify(value);
  const columns = {
    ...body,
    content: json(content),
    kind: content && (content.kind ?? "campaign"),
    steps: json(steps?.map((step) => ({ ...step, id: step.id || randomUUID() }))),
    ab_test_config: json(body.ab_test_config),
    audience_filter: json(body.audience_filter),
    sending_window: json(body.sending_window),
  };
  return Object.fromEntries(Object.entries(columns).filter(([, value]) => value !== undefined));
}
