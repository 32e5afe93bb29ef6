/** Newsletters are campaigns too. */
import type { SendWindow } from "../../due-times.ts";
import type { EmailDesign } from "../../email-design/design.ts";
import type { AudienceFilter } from "./audience.ts";

export type CampaignChannel = "email" | "sms";

export type CampaignStatus =
  "draft" | "scheduled" | "sending" | "paused" | "sent" | "failed" | "archived";

/**
 * The `problem` of a planned campaign whose time has passed while nothing could be sent. The program checks its
 * `problem_code`, but older desktops search for this sentence to inform the user, so don't change its words.
 */
export const CAMPAIGN_TOO_LATE =
  "Halvery wasn't running when this campaign was to go out, so it waits. Resume it if it is still wanted.";

/**
 * The `problem` of a campaign whose messages no provider accepted, because the credit was used up or the sender was
 * signed out. Older desktops search for it too, so don't change its words.
 */
export const CAMPAIGN_STOOD =
  "Its messages couldn't be sent for half a day, so this campaign waits. Resume it if it is still wanted.";

/** The campaign can be changed only in these. */
export const EDITABLE_STATUSES: readonly CampaignStatus[] = ["draft", "scheduled", "paused"];

interface TextContent {
  body?: string;
}

/** An email design, or the text of an SMS. The two share no field, so both can be read from the same object. */
export type MessageContent = EmailDesign & TextContent;

/** Skips one step for people who have already reacted in one of these ways. They still get the next step. */
export interface SkipRules {
  open?: boolean;
  click?: boolean;
  reply?: boolean;
  meeting?: boolean;
  status?: boolean;
}

export interface CampaignStep {
  /**
   * The service chooses it, and it never changes. It keeps anybody from getting a step twice after the steps were
   * reordered.
   */
  id?: string;
  /** The default is the channel of the campaign. */
  channel?: CampaignChannel;
  /** Counts from when the step before it was sent. The first step ignores it. */
  delay_seconds: number;
  content_json: MessageContent;
  exit_on?: SkipRules;
}

export interface Variant {
  id: string;
  name: string;
  /** JSON text of a `MessageContent`. The default is the message of the campaign, or of its first step. */
  content_json?: string;
  /** The default is the subject of the message. */
  subject?: string;
}

/** Two to four versions of the message, each sent to an equal share of the people at the same time. */
export interface AbTestConfig {
  enabled: boolean;
  variants: Variant[];
}

/** `sent` doesn't count the people in `delivered`. Add both to get all that were sent a message. */
export interface CampaignTotals {
  recipients: number;
  sent: number;
  delivered: number;
  opened: number;
  opened_unique: number;
  clicked: number;
  clicked_unique: number;
}

export interface Campaign {
  id: string;
  name: string;
  channel: CampaignChannel;
  status: CampaignStatus;
  /** "drip" for a series of messages. */
  send_mode: "now" | "drip";
  /** "ongoing" adds everybody who matches later, until the campaign is stopped. */
  enrolment_mode: "once" | "ongoing";
  content: MessageContent;
  steps: CampaignStep[];
  ab_test_config: AbTestConfig | null;
  audience_filter: AudienceFilter | null;
  /** Null means any hour. */
  sending_window: SendWindow | null;
  scheduled_at: string | null;
  send_started_at: string | null;
  updated_at: string;
  totals: CampaignTotals;
  problem: string | null;
  /**
   * When the next message is due, within the sending window and the day's limit. Only set while the campaign is being
   * sent.
   */
  goes_on_at: string | null;
}

/**
 * Returns whether a paused campaign goes on sending when it is resumed. Otherwise it returns to its planned time. The
 * service decides this by `enrolled_at`, which pages don't get.
 */
export const hasBegun = (
  campaign: Pick<Campaign, "send_started_at" | "scheduled_at" | "totals">,
): boolean =>
  Boolean(campaign.send_started_at || !campaign.scheduled_at || campaign.totals.recipients > 0);

export interface CampaignRow
  extends Omit<Campaign, "content" | "steps" | "ab_test_config" | "sending_window" | "goes_on_at"> {
  content: Pick<EmailDesign, "kind">;
  steps: Pick<CampaignStep, "channel">[];
}

export interface CampaignQuery {
  channel?: CampaignChannel;
  status?: CampaignStatus;
  q?: string;
  kind?: "campaign" | "newsletter";
  /** 100 by default, at most 200. */
  limit?: number;
  offset?: number;
}

export interface CampaignsReply {
  campaigns: CampaignRow[];
  /** Counts all campaigns that match the query, except for its `status`. */
  status_counts: Partial<Record<CampaignStatus, number>>;
  has_more: boolean;
  next_offset: number | null;
}

export interface CampaignReply {
  campaign: Campaign;
}

/** Missing values stay unchanged. A new campaign gets the defaults. */
export type CampaignBody = Partial<
  Pick<
    Campaign,
    | "name"
    | "channel"
    | "send_mode"
    | "enrolment_mode"
    | "content"
    | "steps"
    | "ab_test_config"
    | "audience_filter"
    | "sending_window"
  >
>;

export interface CampaignChanges extends CampaignBody {
  /**
   * The values with which the user began. If somebody else has changed them since, the request is refused with the code
   * "CHANGED".
   */
  before?: CampaignBody;
}

export interface SendNowReply {
  queued: number;
}

export interface ResumeReply {
  status: CampaignStatus;
  /** True if the planned time has passed. */
  sends_immediately: boolean;
  scheduled_at: string | null;
}

export interface StopReply {
  /** How many people were still waiting for a message. */
  cancelled: number;
}

export interface CampaignTemplate {
  id: string;
  name: string;
  channel: CampaignChannel;
  /** The trade. */
  vertical: string;
  description: string;
  send_mode: "now" | "drip";
  suggested_steps: { delay_days: number; channel: CampaignChannel; content: MessageContent }[];
  audience_filter: AudienceFilter | null;
  content: MessageContent;
}

export interface CampaignTemplatesReply {
  templates: CampaignTemplate[];
}

export interface ImageReply {
  url: string;
}
