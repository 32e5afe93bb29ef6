/** What the desktop and the account service tell each other about phone numbers and the user's Twilio account. */

/** One of the user's own numbers. Flags are 0 and 1. */
export interface TwilioNumber {
  id: string;
  user_id: string;
  phone_number: string;
  label: string | null;
  /** Texts go out from it unless another is chosen. */
  is_default: 0 | 1;
  position: number;
  voice_enabled: 0 | 1;
  voice_default: 0 | 1;
  ilvy_answers_inbound: 0 | 1;
  voicemail_greeting_text: string | null;
  voicemail_greeting_url: string | null;
  /** The receptionist holds it. */
  frontdesk_managed: 0 | 1;
  /** Why its calls don't come here although they should, in words. */
  problem: string | null;
  created_at: string;
  updated_at: string;
}

export interface NumbersReply {
  numbers: TwilioNumber[];
}

export interface NumberReply {
  number: TwilioNumber;
  /** Why a change of who answers has no effect yet, in words. */
  waiting_because?: string | null;
}

export interface ImportableNumber {
  sid: string;
  phone_number: string;
  friendly_name: string;
  /** The account or subaccount that holds it. */
  account_sid: string;
  account_friendly_name: string;
  claim_status: "available" | "claimed_by_you" | "claimed_by_other";
  /** The login that uses it, if another one does. */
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
  /** What the user has to delete by hand at Twilio, where the account that was connected before refuses its login. */
  left: string | null;
}

export type DisconnectedAccount = Pick<ConnectedAccount, "left">;

export interface TwilioBalance {
  available: boolean;
  /** Decimal text. */
  balance?: string;
  currency?: string;
  fetched_at?: string;
  /** Why there is none: "not_connected", "auth_rejected" or "unreachable". */
  reason?: "not_connected" | "auth_rejected" | "unreachable";
  /** With "auth_rejected": a backup brought the numbers, and it holds no login. */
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
  /** What Twilio asks for such a number each month. */
  monthly_price?: { amount: string; currency: string };
}

export interface BoughtNumber {
  ok: true;
  number: TwilioNumber;
  needs_a2p_registration: boolean;
  needs_tollfree_verification: boolean;
}

/** `released` says whether the number was given back to Twilio, too. */
export interface ReleasedNumber {
  ok: true;
  released: boolean;
}

/** `promoted` says whether the number has become the user's own; all that are on their account were before. */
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
  /** Null where nothing is paid in advance. */
  balance_cents: number | null;
  billing_status: string;
}
