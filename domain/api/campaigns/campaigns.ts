/** What the desktop and the account service tell each other about campaigns; newsletters are campaigns too. */
import type { SendWindow } from "../../due-times.ts";
import type { EmailDesign } from "../../letter/letter.ts";
import type { AudienceFilter } from "./audience.ts";

export type CampaignChannel = "email" | "sms";

export type CampaignStatus =
  "draft" | "scheduled" | "sending" | "paused" | "sent" | "failed" | "archived";

/**
 * The `problem` of a planned campaign whose time has long passed unused. The program decides by its `problem_code`, but older
 * desktops look for this sentence to tell their user, so keep its words.
 */
export const CAMPAIGN_TOO_LATE =
  "Halvery wasn't running when this campaign was to go out, so it waits. Resume it if it is still wanted.";

/** The same, where nobody took its messages: no credit was left, or its sender was signed out. Keep its words, too. */
export const CAMPAIGN_STOOD =
  "Its messages couldn't be sent for half a day, so this campaign waits. Resume it if it is still wanted.";

/** In these it can be changed. */
export const EDITABLE_STATUSES: readonly CampaignStatus[] = ["draft", "scheduled", "paused"];

interface TextContent {
  body?: string;
}

/** A letter where it goes by e-mail. A text shares no field with it, so either can be read from the same object. */
export type MessageContent = EmailDesign & TextContent;

/** Reasons to leave one step out for who has already answered; the next one comes all the same. */
export interface SkipRules {
  open?: boolean;
  click?: boolean;
  reply?: boolean;
  meeting?: boolean;
  status?: boolean;
}

/** One message of a series. */
export interface CampaignStep {
  /** Given by the service and kept for good, so that nobody gets a step twice after they were put in another order. */
  id?: string;
  /** Left out, the campaign's. */
  channel?: CampaignChannel;
  /** After the step before it went out; the first goes at once whatever stands here. */
  delay_seconds: number;
  content_json: MessageContent;
  exit_on?: SkipRules;
}

export interface Variant {
  id: string;
  name: string;
  /** JSON text of a `MessageContent`; left out, the campaign's own message or that of the first step. */
  content_json?: string;
  /** Blank or left out: that of the message. */
  subject?: string;
}

/** Two to four versions that go out at once, each to as many people. */
export interface AbTestConfig {
  enabled: boolean;
  variants: Variant[];
}

/** `sent` leaves out whom it counts as `delivered`: together they are all that went out. */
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
  /** "drip" for a series. */
  send_mode: "now" | "drip";
  /** "ongoing" takes in whoever comes to match, until it is stopped. */
  enrolment_mode: "once" | "ongoing";
  content: MessageContent;
  steps: CampaignStep[];
  ab_test_config: AbTestConfig | null;
  /** Null while nobody was chosen. */
  audience_filter: AudienceFilter | null;
  /** Null for any hour. */
  sending_window: SendWindow | null;
  scheduled_at: string | null;
  /** Null while nothing has gone out. */
  send_started_at: string | null;
  updated_at: string;
  totals: CampaignTotals;
  /** Why it failed or stands still, in words for the user. */
  problem: string | null;
  /** While it is sent: when the next message is due within its hours and the day's limit. */
  goes_on_at: string | null;
}

/** As lists show it, without its messages. */
export interface CampaignRow
  extends Omit<Campaign, "content" | "steps" | "ab_test_config" | "sending_window" | "goes_on_at"> {
  content: Pick<EmailDesign, "kind">;
  steps: Pick<CampaignStep, "channel">[];
}

export interface CampaignQuery {
  channel?: CampaignChannel;
  status?: CampaignStatus;
  /** Part of the name. */
  q?: string;
  kind?: "campaign" | "newsletter";
  /** 100 where it is left out, at most 200. */
  limit?: number;
  offset?: number;
}

export interface CampaignsReply {
  campaigns: CampaignRow[];
  /** Of all that the query finds, whatever status it asks for. */
  status_counts: Partial<Record<CampaignStatus, number>>;
  has_more: boolean;
  next_offset: number | null;
}

export interface CampaignReply {
  campaign: Campaign;
}

/** What is left out stays, or is as in a new campaign. */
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
  /** What the user began from. What somebody else has changed since is refused with the code "CHANGED". */
  before?: CampaignBody;
}

export interface SendNowReply {
  /** How many people it goes to. */
  queued: number;
}

export interface ResumeReply {
  status: CampaignStatus;
  /** Its time has passed meanwhile. */
  sends_immediately: boolean;
  scheduled_at: string | null;
}

export interface StopReply {
  /** Who was still waiting for a message. */
  cancelled: number;
}

export interface CampaignTemplate {
  id: string;
  name: string;
  channel: CampaignChannel;
  /** The trade that it is meant for. */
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
