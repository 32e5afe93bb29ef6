/**
 * Sign-in with Google from the desktop. The desktop opens our start page in the browser. Meanwhile it polls for the
 * result, with a nonce of its own:
 *
 *   start page → Google → our callback → the user confirms → the desktop gets its session
 *
 * The user has to confirm, because otherwise somebody's link could sign them in to that person's program.
 */
import { createHash, randomBytes } from "node:crypto";
import type { Context, Hono } from "hono";
import { html } from "hono/html";
import { z } from "zod";
import { callerOf } from "../http/caller.ts";
import { pageRoute } from "../http/page.ts";
import { readBody, readForm, readQuery, SMALL_BODY, text } from "../http/read.ts";
import { type GoogleLogin, type GoogleUser, googleSignIn } from "../providers/google.ts";
import { type Refusal, refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { userOf } from "../settings/profile.ts";
import { createAccount } from "./accounts.ts";
import { type Identity, identityByEmail, identityById } from "./directory.ts";
import { startSession } from "./sessions.ts";
import { countTry } from "./tries.ts";

interface Pending extends GoogleLogin {
  challenge: string;
  since: number;
  user?: GoogleUser;
  /** Only the confirmation page contains this value. Others may know the state. */
  question?: string;
  agreed?: true;
}

const LOGIN_TIMEOUT_MS = 10 * 60_000;
const MAX_PENDING = 1_000;
/** Per caller, so that nobody can keep others from signing in. */
const MAX_PER_CALLER = 100;

const random = z.string().regex(/^[\w-]{43}$/);
const polled = z.object({
  nonce: random,
  verifier: random,
  /** The address that the user has confirmed in Halvery's window. Older desktops don't send it. */
  agreed: text(254).optional(),
});
const makeRandom = () => randomBytes(32).toString("base64url");

export function serveGoogleSignIn(app: Hono, service: Service): void {
  const google = googleSignIn(service.env);
  // If Google isn't set up, the desktop gets "not found" and says so.
  if (!google) return;
  /** Logins by the desktop's nonce. After a restart of the service, the user has to start again. */
  const pending = new Map<string, Pending>();

  const find = (by: "state" | "question", value: string): Pending => {
    const login = pending.values().find((entry) => entry[by] === value);
    if (!login || isOver(login)) {
      throw refuse("LINK_EXPIRED", "This took too long. Press Continue with Google again.");
    }
    return login;
  };
  const isOver = ({ since }: Pending) => service.now().getTime() - since > LOGIN_TIMEOUT_MS;

  app.get(
    "/auth/google/desktop/start",
    pageRoute(async (c) => {
      const { n, c: challenge } = readQuery(c, z.object({ n: random, c: random }));
      countTry(service, `google:${callerOf(c)}`, MAX_PER_CALLER);
      for (const [nonce, login] of pending) if (isOver(login)) pending.delete(nonce);
      if (pending.size >= MAX_PENDING) throw refuse("RATE_LIMITED", "Try again in a few minutes.");
      const login: Pending = {
        challenge,
        since: service.now().getTime(),
        state: makeRandom(),
        nonce: makeRandom(),
        verifier: makeRandom(),
        redirectUri: `${service.publicUrl}/auth/google/callback`,
      };
      pending.set(n, login);
      return c.redirect(await google.pageUrl(login).catch(throwFailure));
    }),
  );

  app.get(
    "/auth/google/callback",
    pageRoute(async (c) => {
      const query = readQuery(c, z.object({ state: text(100), code: text().optional() }));
      const login = find("state", query.state);
      if (!query.code) {
        return { title: "Not signed in", body: "Google didn't sign you in. Try again in Halvery." };
      }
      login.user = await google.userOf(login, query.code).catch(throwFailure);
      login.question = makeRandom();
      return {
        title: "Sign in to Halvery?",
        body: html`<p>Go on as ${login.user.email} only if you pressed Continue with Google in Halvery just now.</p>
          <form method="post"><input type="hidden" name="question" value="${login.question}"><button>Sign in</button></form>`,
      };
    }),
  );

  app.post(
    "/auth/google/callback",
    pageRoute(async (c) => {
      const { question } = await readForm(c, z.object({ question: random }));
      find("question", question).agreed = true;
      return { title: "Almost there", body: "Go back to Halvery. You can close this page." };
    }),
  );

  app.post("/auth/google/desktop/poll", async (c) => {
    const { nonce, verifier, agreed } = await readBody(c, polled, SMALL_BODY);
    const login = pending.get(nonce);
    const isOwn = login?.challenge === createHash("sha256").update(verifier).digest("base64url");
    if (!login?.user || !login.agreed || !isOwn || isOver(login)) return c.json({}, 202);
    // Somebody else at this computer may have read the link from the browser's arguments, and signed in first.
    if (agreed !== undefined && agreed !== login.user.email) {
      return c.json({ whose: login.user.email }, 202);
    }
    pending.delete(nonce);
    const { id, created } = findOrCreateAccount(service, c, login.user);
    const identity = identityById(service.directory, id);
    const token = await startSession(service, identity, c.req.header("user-agent"));
    return c.json({ token, user: userOf(service, id), created }, created ? 201 : 200);
  });
}

function findOrCreateAccount(
  service: Service,
  c: Context,
  google: GoogleUser,
): { id: string; created: boolean } {
  const { directory } = service;
  const { id: googleId, email, confirmed, ...names } = google;
  const existing =
    directory.get<Identity>("SELECT * FROM identities WHERE google_id = ?", googleId) ??
    identityByEmail(directory, email);
  if (!existing) {
    const display_name = [names.first_name, names.last_name].filter(Boolean).join(" ") || null;
    if (!confirmed) throw unconfirmed(email);
    const { id } = createAccount(service, c, {
      email,
      googleId,
      confirmed,
      display_name,
      ...names,
    });
    return { id, created: true };
  }
  // Somebody who registered an address without confirming it must not share the account with the address's owner.
  const isOwner = existing.google_id === googleId || confirmed;
  if (!existing.email_verified_at || !isOwner) throw unconfirmed(existing.email);
  if (existing.mfa_enabled_at) {
    throw refuse(
      "GOOGLE_NEEDS_CODE",
      "Your account has two-factor sign-in. Sign in with your email, password and code.",
      { email: existing.email },
    );
  }
  directory.run(
    "UPDATE identities SET google_id = ? WHERE id = ? AND google_id IS NULL",
    googleId,
    existing.id,
  );
  return { id: existing.id, created: false };
}

function unconfirmed(email: string): Refusal {
  return refuse("GOOGLE_UNCONFIRMED", "Confirm your email address first, then use Google.", {
    email,
  });
}

function throwFailure(error: unknown): never {
  console.error("[google]", (error as Error).message);
  throw refuse("GOOGLE_FAILED", "Google could not be reached. Try again in a few minutes.");
}
