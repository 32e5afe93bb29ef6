import type { ProblemCode } from "../../problems.ts";
import type { AudiencePerson } from "./audience.ts";

export type RecipientFilter =
  "sent" | "opened" | "clicked" | "bounced" | "unsubscribed" | "failed" | "replied";

type RecipientStatus =
  | "queued"
  | "sent"
  | "delivered"
  | "bounced"
  | "unsubscribed"
  | "failed"
  | "replied"
  /** Was still waiting for a message when the campaign was stopped. */
  | "cancelled";

export interface CampaignRecipient extends AudiencePerson {
  id: string;
  /** Null once the contact is gone. */
  contact_id: string | null;
  status: RecipientStatus;
  variant_id: string | null;
  /** Starts at 0. */
  step_index: number;
  sent_at: string | null;
  delivered_at: string | null;
  opened_at: string | null;
  clicked_at: string | null;
  bounced_at: string | null;
  unsubscribed_at: string | null;
  failed_at: string | null;
  replied_at: string | null;
  open_count: number;
  click_count: number;
  failure_reason: string | null;
  /** Set on a failed message that may have arrived anyway. */
  problem_code?: Extract<ProblemCode, "MAYBE_SENT"> | null;
}

export interface RecipientPage {
  recipients: CampaignRecipient[];
  has_more: boolean;
  next_offset: number | null;
  total: number;
}

export interface RetryReply {
  /** True while the campaign is paused. */
  waits_for_resume: boolean;
}

export interface VariantStats {
  variant_id: string;
  /** Includes messages that were delivered. */
  sent: number;
  opened: number;
  clicked: number;
  replied: number;
}

/** `sent` doesn't count the people in `delivered`. */
export interface CampaignCounts {
  recipients: number;
  sent: number;
  delivered: number;
  opened_unique: number;
  clicked_unique: number;
  bounced: number;
  unsubscribed: number;
  replied: number;
  failed: number;
}

export interface CampaignAnalytics {
  analytics: CampaignCounts;
  variants: VariantStats[];
}
