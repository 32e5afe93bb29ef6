/**
 * Signs in with Google. The user does it in the browser, while the program polls the account service for the session.
 * Only the program with the verifier gets it.
 */
import { createHash, randomBytes } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { AuthUser } from "../../bridge/contract/identity.ts";
import type { ServiceUser } from "../../domain/api/identity.ts";
import { AuthException, toAccountUser } from "./auth-service.ts";
import { jsonOf, requestService } from "./request.ts";
import { serviceAddress } from "./service-process.ts";
import { saveSessionToken } from "./session.ts";

const GOOGLE_POLL_INTERVAL_MS = 2000;
const GOOGLE_POLL_CAP_MS = 600_000;
const GOOGLE_POLL_TIMEOUT_MS = 150_000;
const GOOGLE_UNAVAILABLE_MESSAGE =
  "Continue with Google isn't available in the app yet. Sign in with your email and password, or try again later.";

export type GoogleSignIn =
  | { token: string; user: AuthUser; created: boolean }
  /** The service is still creating the account. */
  | { pendingMessage: string }
  /** The address that has signed in. The user has to confirm it before `continueGoogleSignIn`. */
  | { whose: string };

interface Options {
  open: (url: string) => Promise<void>;
  intervalMs?: number;
  capMs?: number;
}

interface Pkce {
  nonce: string;
  verifier: string;
  challenge: string;
}

interface PollReply {
  token?: unknown;
  user?: unknown;
  created?: unknown;
  pending?: unknown;
  whose?: unknown;
  error?: unknown;
  message?: unknown;
  email?: unknown;
}

let pendingUrl: string | undefined;
let awaitingAgreement: Pkce | undefined;

export async function googleSignIn(
  signal: AbortSignal,
  { open, intervalMs = GOOGLE_POLL_INTERVAL_MS, capMs = GOOGLE_POLL_CAP_MS }: Options,
): Promise<GoogleSignIn> {
  await assertAvailable(signal);
  const pkce = makeGooglePkce();
  const url = await googleDesktopStartUrl(pkce);
  pendingUrl = url;
  try {
    await open(url);
    const deadline = Date.now() + capMs;
    while (!signal.aborted && Date.now() < deadline) {
      await pause(intervalMs, undefined, { signal }).catch(() => {});
      if (signal.aborted) break;
      const answer = await poll(pkce, signal).catch(() => undefined);
      const result = answer && readPollReply(answer.status, answer.reply);
      if (!result) continue;
      if ("whose" in result) awaitingAgreement = pkce;
      return saveSession(result);
    }
    throw signal.aborted ? aborted() : expired();
  } finally {
    if (pendingUrl === url) pendingUrl = undefined;
  }
}

export async function continueGoogleSignIn(
  email: string,
  signal: AbortSignal,
): Promise<GoogleSignIn> {
  const pkce = awaitingAgreement;
  awaitingAgreement = undefined;
  const { status, reply } = pkce ? await poll(pkce, signal, email) : { status: 0, reply: {} };
  const result = pkce && readPollReply(status, reply);
  if (!result) throw expired();
  return saveSession(result);
}

function saveSession(result: GoogleSignIn): GoogleSignIn {
  if ("token" in result) {
    const { token, user, created } = result;
    saveSessionToken(token);
    console.debug(`[auth] signed in with Google: ${user.email} (created=${created})`);
  }
  return result;
}

/** Returns false if no sign-in is waiting. */
export async function googleReopenBrowser(open: Options["open"]): Promise<boolean> {
  if (!pendingUrl) return false;
  await open(pendingUrl);
  return true;
}

/** Polls with a nonce that was never used, to find out whether the service offers this sign-in. */
async function assertAvailable(signal: AbortSignal): Promise<void> {
  const { status, reply } = await poll(makeGooglePkce(), signal).catch((error) => {
    if (signal.aborted) throw aborted();
    throw new AuthException("NETWORK", `Could not reach auth service: ${error.message}`);
  });
  if (status === 429) {
    const text = "Too many tries from this network. Wait a few minutes and try again.";
    throw new AuthException("RATE_LIMITED", text);
  }
  if (status !== 202 && !textOr(reply.error, "").startsWith("GOOGLE_")) throw unavailable();
}

/** Returns undefined while the user is still signing in. */
function readPollReply(status: number, reply: PollReply): GoogleSignIn | undefined {
  if (status === 202) {
    if (typeof reply.whose === "string") return { whose: reply.whose };
    if (reply.pending !== true) return undefined;
    const defaultMessage =
      "Your account is still being set up. Press Continue with Google again in a minute.";
    return { pendingMessage: textOr(reply.message, defaultMessage) };
  }
  const { token, user } = reply;
  if ((status === 200 || status === 201) && typeof token === "string" && isRecord(user)) {
    const created = status === 201 || reply.created === true;
    return { token, user: toAccountUser(user as Partial<ServiceUser>), created };
  }
  if (status === 404 || status === 401) throw unavailable();
  if (status === 429 || status >= 500) return undefined;
  throw new AuthException(
    textOr(reply.error, `HTTP_${status}`),
    textOr(reply.message, "Google sign-in did not finish. Try again."),
    { email: textOr(reply.email, undefined) },
  );
}

async function poll({ nonce, verifier }: Pkce, signal: AbortSignal, agreed = "") {
  const reply = await requestService("/auth/google/desktop/poll", {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ nonce, verifier, agreed }),
    signal: AbortSignal.any([signal, AbortSignal.timeout(GOOGLE_POLL_TIMEOUT_MS)]),
  });
  return { status: reply.status, reply: (jsonOf(reply) ?? {}) as PollReply };
}

function makeGooglePkce(): Pkce {
  const nonce = randomBytes(32).toString("base64url");
  const verifier = randomBytes(32).toString("base64url");
  const challenge = createHash("sha256").update(verifier).digest("base64url");
  return { nonce, verifier, challenge };
}

async function googleDesktopStartUrl({ nonce, challenge }: Pkce): Promise<string> {
  return `${await serviceAddress()}/auth/google/desktop/start?n=${nonce}&c=${challenge}`;
}

function aborted(): AuthException {
  return new AuthException("GOOGLE_ABORTED", "Cancelled.");
}

function expired(): AuthException {
  const text = "That took too long. Press Continue with Google to start again.";
  return new AuthException("GOOGLE_EXPIRED", text);
}

function unavailable(): AuthException {
  return new AuthException("GOOGLE_UNAVAILABLE", GOOGLE_UNAVAILABLE_MESSAGE);
}

function isRecord(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}

function textOr<T>(value: unknown, otherwise: T): string | T {
  return typeof value === "string" ? value : otherwise;
}
