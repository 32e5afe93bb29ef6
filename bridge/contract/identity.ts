/** Who is signed in: signing in and out, and the security of the account. */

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
  WaysIn,
} from "../../domain/api/identity.ts";
import { group, passed, request } from "../operation.ts";
import type { IpcFailure, IpcResult } from "../result.ts";

/** The signed-in user as screens see it. Flags are 0 and 1. */
export interface AuthUser
  extends Omit<ServiceUser, "timezone" | `sms_optout_${"append_mode" | "disclosure_text"}`> {
  /** Missing when the service doesn't say. */
  timezone?: string | null;
  billing_model: "byo" | "managed";
  mfa_enabled: number;
  sms_optout_append_mode: "first" | "every";
  sms_optout_disclosure_text: string;
}

/** `signedIn` is false while the address still has to be confirmed; the message says so. */
export type SignUpResult = IpcResult<{
  user: AuthUser;
  signedIn: boolean;
  message: string | null;
  /** Whom the mail to confirm came from. */
  sender?: string | null;
}>;

/** The address is told when the service asks for a code sent to it. */
export type GoogleSignInResult =
  { ok: true; user: AuthUser; created: boolean } | (IpcFailure & { email?: string | null });

export const auth = group("auth", {
  waysIn: request<() => WaysIn>(),
  /** `ownComputer` tells that the account is kept on this one. */
  getActiveSession: request<() => { user: AuthUser; ownComputer?: boolean } | null>(),
  signUp: request<(email: string, password: string, displayName?: string) => SignUpResult>(),
  signIn:
    request<
      (email: string, password: string, second?: SecondFactor) => IpcResult<{ user: AuthUser }>
    >(),
  signOut: request<() => { ok: boolean }>(),
  /**
   * Refuses with GOOGLE_WHOSE and the address of who has signed in: somebody else at this computer could have been
   * quicker. Called again with the address that the user agreed to, it goes on.
   */
  googleSignIn: request<(agreed?: string) => GoogleSignInResult>(),
  googleCancel: request<() => { ok: true }>(),
  /** Opens the pending sign-in's page in the browser once more. */
  googleReopen: request<() => { ok: boolean }>(),
  /** In place of one that was forgotten, where the account is kept on this computer and no mail can be sent. */
  setPasswordHere: request<(email: string, password: string) => IpcResult>(),
  changePassword:
    request<(userId: string, currentPassword: string, newPassword: string) => IpcResult>(),
  deleteAccount: passed<(body: DeleteAccountBody) => IpcResult<AccountDeletedReply>>(
    "POST /me/delete-account",
    { fallback: "Could not delete the account" },
  ),
  sessionsList: passed<() => IpcResult<{ sessions: SignedInSession[] }>>("GET /me/sessions", {
    fallback: "Could not load where you are signed in",
  }),
  sessionSignOut: request<(id: string) => IpcResult>(),
  sessionsSignOutOthers: passed<() => IpcResult<{ signed_out: number }>>(
    "POST /me/sessions/sign-out-others",
    { fallback: "Could not sign them out" },
  ),
  /** What was connected in the browser counts once it has been accepted here. */
  arrivals: passed<() => IpcResult<ArrivalsReply>>("GET /arrivals", {
    fallback: "Could not look for what was connected",
  }),
  acceptArrival: passed<(id: string) => IpcResult>("POST /arrivals/:id/accept", {
    fallback: "Could not connect it",
  }),
  refuseArrival: passed<(id: string) => IpcResult>("DELETE /arrivals/:id", {
    fallback: "Could not refuse it",
  }),
  requestEmailChange: passed<(body: EmailChangeBody) => IpcResult<EmailChangeReply>>(
    "POST /me/email-change",
    { fallback: "Could not start the change" },
  ),
  /** Null when nobody could tell. */
  mfaStatus: request<() => { enabled: boolean | null }>(),
  mfaSetup:
    request<(userId: string, email: string, password: string) => IpcResult<MfaSetupReply>>(),
  mfaVerify: request<(userId: string, code: string) => IpcResult<RecoveryCodesReply>>(),
  mfaDisable: request<(userId: string, body: { code?: string; password?: string }) => IpcResult>(),
  mfaRegenerateRecovery: request<(userId: string, code: string) => IpcResult<RecoveryCodesReply>>(),
});
