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

export interface DomainCap {
  domain: string;
  cap: number;
  sent_today: number;
  remaining_today: number;
}

export interface SendingSettingsBody {
  daily_email_send_cap: number | null;
  /** The limit is this sending domain's then. */
  domain?: string;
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

export interface ResendConnectBody {
  api_key: string;
  from_email: string;
  from_name: string | null;
}

export interface ResendConnected {
  domain_verified: boolean;
  domain: string | null;
  domains_found: number;
}

export type ResendSenderBody = Omit<ResendConnectBody, "api_key">;
export type ResendSenderReply = Pick<ResendConnected, "domain_verified" | "domain">;

export interface ResendTestBody {
  to: string;
  subject?: string;
  html?: string;
  text?: string;
}

export interface DomainRefreshed {
  verified: boolean;
  status: string;
}
