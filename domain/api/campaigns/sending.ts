/** From which address campaign emails are sent, and how many a day. */

export interface SendingSettings {
  daily_email_send_cap: number | null;
  sent_today: number;
  /** Null means no limit. */
  remaining_today: number | null;
  /** The counts start again at midnight in this time zone. */
  timezone: string;
  domain_caps: DomainCap[];
}

interface DomainCap {
  domain: string;
  cap: number;
  sent_today: number;
  remaining_today: number;
}

/** The user's own Resend account. */
export interface ResendStatus {
  connected: boolean;
  /** Whether Resend reports opens, clicks, bounces and deliveries. Missing while that is unknown. */
  tracking_enabled?: boolean;
  domain_verified: boolean;
  from_email: string | null;
  from_name: string | null;
  domain: string | null;
  last_error: string | null;
}

export interface SendingDomain {
  name: string;
  verified: boolean;
  /** As Resend names it. */
  status: string;
}

export interface SendingDomains {
  domains: SendingDomain[];
  /** True if Resend can't be reached. The domains are then those of the last request. */
  stale: boolean;
}

export interface ResendConnected {
  domain_verified: boolean;
  domain: string | null;
  domains_found: number;
}

export type ResendSenderReply = Pick<ResendConnected, "domain_verified" | "domain">;

export interface DomainRefreshed {
  verified: boolean;
  status: string;
}
