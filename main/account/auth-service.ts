/** Signs the user in, and changes their account. Every error is an `AuthException`. */
import type { AuthUser } from "../../bridge/contract/identity.ts";
import type {
  MfaSetupReply,
  ProfilePatch,
  RecoveryCodesReply,
  SecondFactor,
  ServiceUser,
  SignInBody,
  SignInOptions,
  SignInReply,
  SignUpBody,
  SignUpReply,
  UserReply,
} from "../../domain/api/identity.ts";
import { waitForWork } from "./long-work.ts";
import { jsonOf, requestService } from "./request.ts";
import {
  clearSessionToken,
  endSession,
  loadKnownComputer,
  loadSessionToken,
  saveKnownComputer,
  saveSessionToken,
} from "./session.ts";
import { READ_TIMEOUT_MS } from "./silence.ts";
import { assertSessionLasts, WorkerApiError } from "./worker-api.ts";

export class AuthException extends Error {
  override readonly name = "AuthException";
  readonly code: string;
  /** The address that got a code, if the service has sent one. */
  readonly email?: string;
  readonly body?: unknown;
  constructor(code: string, message: string, more: { email?: string; body?: unknown } = {}) {
    super(message);
    this.code = code;
    this.email = more.email;
    this.body = more.body;
  }
}

export const waysIn = () => callAuthService<SignInOptions>("/ways-in", { method: "GET" });

export async function signUp(email: string, password: string, displayName?: string) {
  const address = email.trim().toLowerCase();
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) {
    throw new AuthException("INVALID_EMAIL", "Invalid email address");
  }
  if (password.length < 8) {
    throw new AuthException("WEAK_PASSWORD", "Password must be at least 8 characters");
  }
  const body: SignUpBody = { email: address, password, display_name: displayName ?? null };
  const reply = await callAuthService<Partial<SignUpReply>>("/signup", { body });
  if (!reply?.ok || !reply.user) throw new AuthException("NETWORK", "Signup failed.");
  console.debug(`[auth] signed up via Worker: ${address} (${reply.user.id})`);
  if (reply.token) saveSessionToken(reply.token);
  const { token = null, message = null, sender = null } = reply;
  return { user: toAccountUser(reply.user), token, message, sender };
}

export async function signIn(email: string, password: string, second?: SecondFactor) {
  const body: SignInBody = {
    email: email.trim().toLowerCase(),
    password,
    ...second,
    computer: loadKnownComputer(),
  };
  const reply = await callAuthService<Partial<SignInReply>>("/login", { body });
  if (!reply?.token || !reply.user) {
    throw new AuthException("NETWORK", "Login response missing token or user");
  }
  saveSessionToken(reply.token);
  if (reply.computer) saveKnownComputer(reply.computer);
  const user = toAccountUser(reply.user);
  console.debug(`[auth] signed in: ${user.email} (admin=${user.is_admin})`);
  return { token: reply.token, user };
}

/** If the service can't be reached, throws and keeps the session. */
export async function getActiveSession(): Promise<{ token: string; user: AuthUser } | null> {
  const token = loadSessionToken();
  if (!token) return null;
  const user = await getSession(token);
  if (user) return { token, user };
  endSession(token);
  return null;
}

async function getSession(token: string): Promise<AuthUser | null> {
  try {
    const reply = await callAuthService<UserReply>("/me", { method: "GET", token });
    return reply?.user ? toAccountUser(reply.user) : null;
  } catch (error) {
    const isOver =
      error instanceof WorkerApiError ||
      (error instanceof AuthException && ["HTTP_401", "INVALID_TOKEN"].includes(error.code));
    if (isOver) return null;
    throw error;
  }
}

/** Deletes the session here at once, and at the service after long work has finished, because that needs it. */
export function signOut(): void {
  const token = loadSessionToken();
  clearSessionToken();
  if (!token) return;
  console.debug("[auth] signed out");
  waitForWork(token)
    .then(() => callAuthService("/logout", { token }))
    .catch((error) => {
      console.warn("[auth] signOut server call failed (token is cleared anyway):", error.message);
    });
}

export async function updateProfile(fields: ProfilePatch): Promise<AuthUser> {
  const disclosure = fields.sms_optout_disclosure_text?.trim().length;
  if (disclosure !== undefined && (disclosure < 5 || disclosure > 60)) {
    throw new AuthException("INVALID_DISCLOSURE", "Disclosure text must be 5–60 characters.");
  }
  const reply = await callSignedIn<UserReply>("/me", fields, "PATCH");
  if (!reply?.user) throw new AuthException("USER_NOT_FOUND", "User not found");
  return toAccountUser(reply.user);
}

export function completeOnboarding(): Promise<AuthUser> {
  return updateProfile({ onboarding_completed_at: new Date().toISOString() });
}

/** Works without the old password, but only for the program on the service's computer. */
export const setPasswordHere = (email: string, password: string): Promise<unknown> =>
  callAuthService("/password/here", { body: { email: email.trim().toLowerCase(), password } });

export async function changePassword(current: string, next: string): Promise<void> {
  if (next.length < 8) {
    const text = "New password must be at least 8 characters";
    throw new AuthException("PASSWORD_TOO_SHORT", text);
  }
  await callSignedIn("/me/password", { current_password: current, new_password: next });
}

export function mfaSetup(password: string): Promise<MfaSetupReply> {
  return callSignedIn("/me/mfa/setup", { password });
}

export function mfaVerify(code: string): Promise<RecoveryCodesReply> {
  return callSignedIn("/me/mfa/verify", { code });
}

export async function mfaDisable(proof: { code?: string; password?: string }): Promise<void> {
  await callSignedIn("/me/mfa/disable", proof);
}

export async function mfaRegenerateRecovery(code: string): Promise<string[]> {
  const reply = await callSignedIn<RecoveryCodesReply>("/me/mfa/regenerate-recovery", { code });
  return reply?.recovery_codes ?? [];
}

export function toAccountUser(user: Partial<ServiceUser>): AuthUser {
  return {
    id: String(user.id),
    email: String(user.email),
    email_verified: user.email_verified ?? 0,
    display_name: user.display_name || null,
    first_name: user.first_name || null,
    last_name: user.last_name || null,
    role: user.role || null,
    industry: user.industry || null,
    company_name: user.company_name || null,
    slug: user.slug || null,
    ...("timezone" in user && { timezone: user.timezone || null }),
    country: user.country ?? "CA",
    is_admin: user.is_admin ?? 0,
    billing_model: user.billing_model === "managed" ? "managed" : "byo",
    mfa_enabled: user.mfa_enabled_at ? 1 : 0,
    mfa_enabled_at: user.mfa_enabled_at || null,
    sms_optout_append_enabled: user.sms_optout_append_enabled ?? 0,
    sms_optout_append_mode: user.sms_optout_append_mode === "every" ? "every" : "first",
    sms_optout_disclosure_text: user.sms_optout_disclosure_text || "Reply STOP to opt out",
    onboarding_completed_at: user.onboarding_completed_at || null,
    ...(user.records_damage && { records_damage: user.records_damage }),
  };
}

async function callSignedIn<Reply>(path: string, body: object, method = "POST"): Promise<Reply> {
  const token = loadSessionToken();
  if (!token) throw new AuthException("NETWORK", "Not signed in");
  return callAuthService(path, { method, token, body });
}

/** Never repeats the request. Returns null for an empty reply. */
async function callAuthService<Reply>(
  path: string,
  { method = "POST", token, body }: { method?: string; token?: string; body?: object },
): Promise<Reply> {
  const headers: Record<string, string> = {};
  if (body) headers["content-type"] = "application/json";
  if (token) headers.authorization = `Bearer ${token}`;
  const reply = await requestService(path, {
    method,
    headers,
    body: body && JSON.stringify(body),
    // Without a session, the user can simply try again, even if the first request was successful.
    timeoutMs: token ? undefined : READ_TIMEOUT_MS,
  }).catch((error) => {
    const text =
      error instanceof Error
        ? `Could not reach auth service: ${error.message}`
        : "Could not reach auth service. Check your connection.";
    throw new AuthException("NETWORK", text);
  });
  const content = jsonOf(reply);
  if (reply.ok) return content as Reply;
  if (token) assertSessionLasts(token, reply.status, content);
  const { error, message } = (content ?? {}) as { error?: string; message?: string };
  throw new AuthException(
    error || `HTTP_${reply.status}`,
    message || `Request failed (HTTP ${reply.status})`,
    { body: content },
  );
}
