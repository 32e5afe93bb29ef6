/** What the desktop and the account service say to each other about the user: signing in, the profile, security. */
import type { CountryCode } from "../countries.ts";

/** The user's own record, as GET /me answers it. Flags are 0 and 1. */
export interface ServiceUser {
  id: string;
  email: string;
  email_verified: number;
  display_name: string | null;
  first_name: string | null;
  last_name: string | null;
  /** The kind of work, as picked in the preferences. */
  role: string | null;
  /** The trade, in the user's own words. */
  industry: string | null;
  company_name: string | null;
  /** The name in the addresses of the user's booking pages. */
  slug: string | null;
  timezone: string | null;
  /** Whose phone numbers need no country code, and where addresses lie that name no country. */
  country: CountryCode;
  is_admin: number;
  /** "managed" when Halvery holds the phone numbers, else "byo". */
  billing_model: string | null;
  mfa_enabled_at: string | null;
  sms_optout_append_enabled: number;
  sms_optout_append_mode: string | null;
  sms_optout_disclosure_text: string | null;
  onboarding_completed_at: string | null;
  /** Where the file of the account's records is damaged: that it is, and what can be done. */
  records_damage?: string;
}

/** PATCH /me: the fields to change; null clears one. */
export type ProfilePatch = Partial<
  Pick<
    ServiceUser,
    | "display_name"
    | "first_name"
    | "last_name"
    | "role"
    | "industry"
    | "company_name"
    | "slug"
    | "timezone"
    | "country"
    | "sms_optout_append_enabled"
    | "sms_optout_append_mode"
    | "sms_optout_disclosure_text"
    | "onboarding_completed_at"
  >
>;

export interface UserReply {
  user: ServiceUser;
}

export interface SignUpBody {
  email: string;
  password: string;
  display_name: string | null;
}

export interface SignUpReply extends UserReply {
  ok: true;
  /** Left out while the address still has to be confirmed. */
  token?: string;
  message?: string;
  /** The address that the mail to confirm came from. */
  sender?: string;
}

/** To the requests for a mail that need no session. */
export interface MailReply {
  ok: true;
  /** Where to find the link, when no mail server sends it. */
  message?: string;
  /** Nobody can get the mail on this computer: the program itself sets a new password. */
  isHere?: boolean;
}

/** A code of the authenticator or one of the recovery codes, for accounts with two-factor sign-in. */
export type SecondFactor = { mfa_code: string } | { recovery_code: string };

export interface SignInBody extends Partial<Record<"mfa_code" | "recovery_code", string>> {
  email: string;
  password: string;
  /** What the last sign-in on this computer gave out. */
  computer?: string;
}

export interface SignInReply extends UserReply {
  token: string;
  /** Shows at the next sign-in that this computer is known, so that strangers' guesses don't hinder it. */
  computer: string;
}

/** In it the program shows the service that it has started who asks. */
export const PROGRAM_KEY_HEADER = "x-halvery-program";

/** What the screens before the app can offer. */
export interface WaysIn {
  google: boolean;
  /** The address that was used last, on one's own computer: it may have been mistyped at sign-up. */
  email?: string;
  /** Nobody has an account on this computer yet. A shared service doesn't tell. */
  isNew: boolean;
}

/** A place where the account is signed in. */
export interface SignedInSession {
  id: string;
  device: string;
  /** The session that asks. */
  current: boolean;
  created_at?: string;
  last_used_at?: string;
}

/** That the user has just shown who they are, for a request that takes longer than a code is good. */
export interface ProofReply {
  proof: string;
}

export interface EmailChangeBody {
  new_email: string;
  password: string;
  code?: string;
}

export interface EmailChangeReply {
  /** The address whose link is still to be followed; null when the login has changed already. */
  pending_email: string | null;
  /** Where to find the link, when no mail server sends it. */
  message?: string;
}

export interface SessionsReply {
  sessions: SignedInSession[];
}

export interface DeleteAccountBody {
  password: string;
  code?: string;
  confirm: "DELETE";
}

export interface AccountDeletedReply {
  ok: true;
  /** What may still lie at others, and how to take it away there; null when all is gone. */
  left: string | null;
}

/** Connected in the browser, and not yet agreed to in the window. */
export interface Arrival {
  id: string;
  /** Such as "Connect this calendar". */
  what: string;
  whose: string;
}

export interface ArrivalsReply {
  arrivals: Arrival[];
}

export interface MfaSetupReply {
  /** The shared secret, for typing it into an authenticator. */
  secret: string;
  otpauth_uri: string;
}

export interface RecoveryCodesReply {
  recovery_codes: string[];
}
