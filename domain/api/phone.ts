/** A phone number of the account. Flags are 0 and 1. */
export interface TwilioNumber {
  id: string;
  user_id: string;
  phone_number: string;
  label: string | null;
  /** The number that sends texts unless the user chooses another one. */
  is_default: 0 | 1;
  position: number;
  voice_enabled: 0 | 1;
  voice_default: 0 | 1;
  ilvy_answers_inbound: 0 | 1;
  voicemail_greeting_text: string | null;
  voicemail_greeting_url: string | null;
  frontdesk_managed: 0 | 1;
  problem: string | null;
  created_at: string;
  updated_at: string;
}

export interface NumbersReply {
  numbers: TwilioNumber[];
}

export interface NumberReply {
  number: TwilioNumber;
  /** Why a change of who answers has no effect yet. */
  waiting_because?: string | null;
}

export interface ImportableNumber {
  sid: string;
  phone_number: string;
  friendly_name: string;
  /** The Twilio account or subaccount that owns the number. */
  account_sid: string;
  account_friendly_name: string;
  claim_status: "available" | "claimed_by_you" | "claimed_by_other";
  /** The login of another account that uses the number. */
  claimed_by_email: string | null;
}

export interface ImportPreview {
  numbers: ImportableNumber[];
  account_friendly_name: string;
  subaccounts_found: number;
}

export interface ConnectedAccount {
  friendly_name: string;
  numbers_imported: number;
  /**
   * What the user has to delete at Twilio. Set when the account that was connected before no longer accepts its login.
   */
  left: string | null;
}

export type DisconnectedAccount = Pick<ConnectedAccount, "left">;

export interface TwilioBalance {
  available: boolean;
  /** Decimal text. */
  balance?: string;
  currency?: string;
  fetched_at?: string;
  reason?: "not_connected" | "auth_rejected" | "unreachable";
  /** Set with "auth_rejected" after a restore, because backups contain no login. */
  is_login_missing?: boolean;
}

export interface TwilioAccountInfo {
  connected: boolean;
  type: "Full" | "Trial" | null;
  friendly_name: string | null;
}

export interface NumberSearch {
  country?: string;
  type?: "local" | "tollfree";
  area_code?: string;
  contains?: string;
  page_size?: number;
}

export interface NumberOffer {
  phone_number: string;
  locality: string | null;
  region: string | null;
  capabilities: { SMS: boolean; MMS: boolean; voice: boolean };
}

export interface NumberOffers {
  country: string;
  numbers: NumberOffer[];
  monthly_price?: { amount: string; currency: string };
}

export interface BoughtNumber {
  ok: true;
  number: TwilioNumber;
  needs_a2p_registration: boolean;
  needs_tollfree_verification: boolean;
}

/** `released` tells whether the number was also given back to Twilio. */
export interface ReleasedNumber {
  ok: true;
  released: boolean;
}

/** `promoted` tells whether the number has become the user's own. It is false if the number already was. */
export interface PromotedNumber {
  ok: true;
  promoted: boolean;
}

export interface ChangedNumber {
  ok: true;
  old_number: string;
  new_number: string;
  new_id: string;
}

export interface CreditBalance {
  /** Null if the account pays nothing in advance. */
  balance_cents: number | null;
  billing_status: string;
}
