/** Signing in, the user's profile and the account's security. */
import type { CountryCode } from "../countries.ts";

/** The user, as GET /me returns it. Flags are 0 and 1. */
export interface ServiceUser {
  id: string;
  email: string;
  email_verified: number;
  display_name: string | null;
  first_name: string | null;
  last_name: string | null;
  /** The kind of work that the user has chosen in the preferences. */
  role: string | null;
  /** The trade, in the user's own words. */
  industry: string | null;
  company_name: string | null;
  /** The user's part in the addresses of the booking pages. */
  slug: string | null;
  timezone: string | null;
  /** The country of phone numbers without a country code, and of addresses without a country. */
  country: CountryCode;
  is_admin: number;
  /** "managed" when Halvery holds the phone numbers, otherwise "byo". */
  billing_model: string | null;
  mfa_enabled_at: string | null;
  sms_optout_append_enabled: number;
  sms_optout_append_mode: string | null;
  sms_optout_disclosure_text: string | null;
  onboarding_completed_at: string | null;
  /** Tells the user that the database of the account is damaged, and what to do. Missing if it isn't. */
  records_damage?: string;
}

/** The body of PATCH /me. Null clears a field. */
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
  /** Missing until the user has confirmed the email address. */
  token?: string;
  message?: string;
  /** The address that sent the email for confirmation. */
  sender?: string;
}

/** The reply to requests for an email that need no sign-in. */
export interface MailReply {
  ok: true;
  /** Where to find the link when no mail server can send it. */
  message?: string;
  /** True if the account is on this computer and can't get emails. The program then sets the new password itself. */
  isHere?: boolean;
}

/** A code of the authenticator or a recovery code, for accounts with two-factor sign-in. */
export type SecondFactor = { mfa_code: string } | { recovery_code: string };

export interface SignInBody extends Partial<Record<"mfa_code" | "recovery_code", string>> {
  email: string;
  password: string;
  /** The `computer` of the last sign-in on this computer. */
  computer?: string;
}

export interface SignInReply extends UserReply {
  token: string;
  /**
   * Proves at the next sign-in that this computer is known, so that other people's wrong passwords don't lock it out.
   */
  computer: string;
}

/** The header with the key that proves to the service that the program on the same computer sends the request. */
export const PROGRAM_KEY_HEADER = "x-halvery-program";

/** What the screens before the sign-in can offer. */
export interface SignInOptions {
  google: boolean;
  /**
   * The address that was used last. It shows the user if they mistyped it at sign-up. Only services on the user's own
   * computer return it.
   */
  email?: string;
  /** True if nobody has an account on this computer yet. Shared services always return false. */
  isNew: boolean;
}

/** A device on which the user is signed in. */
export interface SignedInSession {
  id: string;
  device: string;
  /** True for the session that sends the request. */
  current: boolean;
  created_at?: string;
  last_used_at?: string;
}

/** Proves that the user has just entered a code, for requests that take so long that the code would expire. */
export interface ProofReply {
  proof: string;
}

export interface EmailChangeBody {
  new_email: string;
  password: string;
  code?: string;
}

export interface EmailChangeReply {
  /** The new address while its link hasn't been opened. Null if the address has changed already. */
  pending_email: string | null;
  /** Where to find the link when no mail server can send it. */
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
  /** What may remain at other providers, and how to delete it there. Null if nothing remains. */
  left: string | null;
}

/** A connection that was made in the browser and that the user hasn't confirmed in the window. */
export interface PendingConnection {
  id: string;
  /** Such as "Connect this calendar". */
  what: string;
  whose: string;
}

export interface ArrivalsReply {
  arrivals: PendingConnection[];
}

export interface MfaSetupReply {
  /** The shared secret, which the user can type into an authenticator. */
  secret: string;
  otpauth_uri: string;
}

export interface RecoveryCodesReply {
  recovery_codes: string[];
}
