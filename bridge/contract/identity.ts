/** Signing in and out, and the security of the account. */

import type {
  AccountDeletedReply,
  ArrivalsReply,
  DeleteAccountBody,
  EmailChangeBody,
  EmailChangeReply,
  MfaSetupReply,
  RecoveryCodesReply,
  SecondFactor,
  ServiceUser,
  SignedInSession,
  SignInOptions,
} from "../../domain/api/identity.ts";
import { forward, group, request } from "../operation.ts";
import type { IpcFailure, IpcResult } from "../result.ts";

/** Flags are 0 and 1. */
export interface AuthUser
  extends Omit<ServiceUser, "timezone" | `sms_optout_${"append_mode" | "disclosure_text"}`> {
  timezone?: string | null;
  billing_model: "byo" | "managed";
  mfa_enabled: number;
  sms_optout_append_mode: "first" | "every";
  sms_optout_disclosure_text: string;
}

/** `signedIn` is false until the user has confirmed the email address. */
export type SignUpResult = IpcResult<{
  user: AuthUser;
  signedIn: boolean;
  message: string | null;
  /** The sender of the email with the confirmation link. */
  sender?: string | null;
}>;

/** If the service asks for a code, `email` is the address that got it. */
export type GoogleSignInResult =
  { ok: true; user: AuthUser; created: boolean } | (IpcFailure & { email?: string | null });

export const auth = group("auth", {
  waysIn: request<() => SignInOptions>(),
  /** `ownComputer` is true if the account is stored on this computer. */
  getActiveSession: request<() => { user: AuthUser; ownComputer?: boolean } | null>(),
  signUp: request<(email: string, password: string, displayName?: string) => SignUpResult>(),
  signIn:
    request<
      (email: string, password: string, second?: SecondFactor) => IpcResult<{ user: AuthUser }>
    >(),
  signOut: request<() => { ok: boolean }>(),
  /**
   * Fails first with GOOGLE_WHOSE and the address that has signed in, because it could be somebody else's. Pass it as
   * `agreed` after the user has confirmed it.
   */
  googleSignIn: request<(agreed?: string) => GoogleSignInResult>(),
  googleCancel: request<() => { ok: true }>(),
  googleReopen: request<() => { ok: boolean }>(),
  /** Replaces a forgotten password, if the account is on this computer and can't get emails. */
  setPasswordHere: request<(email: string, password: string) => IpcResult>(),
  changePassword:
    request<(userId: string, currentPassword: string, newPassword: string) => IpcResult>(),
  deleteAccount: forward<(body: DeleteAccountBody) => IpcResult<AccountDeletedReply>>(
    "POST /me/delete-account",
    { fallback: "Could not delete the account" },
  ),
  sessionsList: forward<() => IpcResult<{ sessions: SignedInSession[] }>>("GET /me/sessions", {
    fallback: "Could not load where you are signed in",
  }),
  sessionSignOut: request<(id: string) => IpcResult>(),
  sessionsSignOutOthers: forward<() => IpcResult<{ signed_out: number }>>(
    "POST /me/sessions/sign-out-others",
    { fallback: "Could not sign them out" },
  ),
  /** Accounts that were connected in the browser. They are used only after `acceptArrival`. */
  arrivals: forward<() => IpcResult<ArrivalsReply>>("GET /arrivals", {
    fallback: "Could not look for what was connected",
  }),
  acceptArrival: forward<(id: string) => IpcResult>("POST /arrivals/:id/accept", {
    fallback: "Could not connect it",
  }),
  refuseArrival: forward<(id: string) => IpcResult>("DELETE /arrivals/:id", {
    fallback: "Could not refuse it",
  }),
  requestEmailChange: forward<(body: EmailChangeBody) => IpcResult<EmailChangeReply>>(
    "POST /me/email-change",
    { fallback: "Could not start the change" },
  ),
  /** Null if the service couldn't be asked. */
  mfaStatus: request<() => { enabled: boolean | null }>(),
  mfaSetup:
    request<(userId: string, email: string, password: string) => IpcResult<MfaSetupReply>>(),
  mfaVerify: request<(userId: string, code: string) => IpcResult<RecoveryCodesReply>>(),
  mfaDisable: request<(userId: string, body: { code?: string; password?: string }) => IpcResult>(),
  mfaRegenerateRecovery: request<(userId: string, code: string) => IpcResult<RecoveryCodesReply>>(),
});
