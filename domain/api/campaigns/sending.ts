/** From where campaign mail goes out, and how much of it a day. */

/** Null for no limit. */
export interface SendingSettings {
  daily_email_send_cap: number | null;
  sent_today: number;
  /** Null without a limit. */
  remaining_today: number | null;
  /** At whose midnight the counts begin anew. */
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
  /** Opens, clicks, bounces and deliveries are reported. Left out while nobody knows. */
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
  /** In Resend's words. */
  status: string;
}

export interface SendingDomains {
  domains: SendingDomain[];
  /** Resend can't be reached: they are those of the last time. */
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
