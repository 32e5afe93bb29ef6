/**
 * Manages sessions. A signed token names the session, and each request checks in the directory whether it still
 * exists.
 */

import { createHmac, randomUUID } from "node:crypto";
import querystring from "node:querystring";
import { jwtVerify, SignJWT } from "jose";
import type { SignedInSession } from "../../../domain/api/identity.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { openInTurn } from "../store/opened.ts";
import { addToAdminLog } from "./admin-log.ts";
import type { Directory, Identity } from "./directory.ts";
import { assertPasswordUnchanged } from "./proof.ts";
import { countTry } from "./tries.ts";

export interface Session {
  id: string;
  userId: string;
}

const SESSION_IDLE_MS = 90 * DAY_MS;
/** How often the last use is saved, because a write takes as long as many reads. */
const SAVE_USE_EVERY_MS = 10 * 60_000;

/** Per account within 15 minutes, because each session is stored for months. */
const MAX_SIGN_INS = 100;

/** Signs the user in on a device. `identity` holds the password that was checked. Returns the token. */
export async function startSession(
  service: Service,
  identity: Pick<Identity, "id" | "password_hash">,
  userAgent: string | undefined,
): Promise<string> {
  const { directory, now } = service;
  const { id: userId } = identity;
  const account = service.account(userId);
  await openInTurn(account, service.updates);
  // Throws if the account's file can't be opened. Then the user learns why, and isn't signed in.
  account.connection;
  countTry(service, `session:${userId}`, MAX_SIGN_INS);
  const device = deviceName(userAgent);
  const id = randomUUID();
  const time = now().toISOString();
  const token = await new SignJWT({ userId, sid: id })
    .setProtectedHeader({ alg: "HS256" })
    .setIssuedAt(now())
    .sign(directory.tokenKey);
  directory.transaction(() => {
    assertPasswordUnchanged(service, identity);
    directory.run(
      "INSERT INTO sessions (id, user_id, device, created_at, last_used_at) VALUES (?, ?, ?, ?, ?)",
      id,
      userId,
      device,
      time,
      time,
    );
    addToAdminLog(service, { kind: "login", text: `Signed in from ${device}`, userId });
    directory.run("UPDATE identities SET last_login_at = ? WHERE id = ?", time, userId);
  });
  return token;
}

/** True if this service has signed the token, even if its session has ended. This is fast enough for every request. */
export function isOurToken({ directory }: Service, header: string | null): boolean {
  const [, signedPart = "", proof] = /^Bearer (\S+)\.([\w-]+)$/.exec(header ?? "") ?? [];
  return proof === createHmac("sha256", directory.tokenKey).update(signedPart).digest("base64url");
}

/** Returns the session of a request. Desktops recognize by the error's text that the user has to sign in again. */
export async function sessionOf(
  { directory, now }: Service,
  header: string | undefined,
): Promise<Session> {
  const token = /^Bearer (\S+)$/.exec(header ?? "")?.[1];
  if (!token) throw refuse("UNAUTHORIZED", "Missing bearer token. Sign in again.");
  const claims = await jwtVerify(token, directory.tokenKey, {
    algorithms: ["HS256"],
    currentDate: now(),
  }).catch(() => {
    throw refuse("UNAUTHORIZED", "Token invalid or expired. Sign in again.");
  });
  const { userId, sid } = claims.payload;
  if (typeof userId !== "string" || typeof sid !== "string") {
    throw refuse("UNAUTHORIZED", "Token missing subject. Sign in again.");
  }
  const session = directory.get<{ last_used_at: string }>(
    "SELECT last_used_at FROM sessions WHERE id = ? AND user_id = ?",
    sid,
    userId,
  );
  const unused = now().getTime() - Date.parse(session?.last_used_at ?? "");
  if (!session || unused > SESSION_IDLE_MS) throw sessionEnded();
  if (unused > SAVE_USE_EVERY_MS) saveUse(directory, { id: sid, userId }, now());
  return { id: sid, userId };
}

export function assertSessionExists({ directory }: Service, { id }: Session): void {
  if (!directory.get("SELECT 1 FROM sessions WHERE id = ?", id)) throw sessionEnded();
}

const sessionEnded = () => refuse("UNAUTHORIZED", "Session ended. Sign in again.");

function saveUse(directory: Directory, { id, userId }: Session, now: Date): void {
  const time = now.toISOString();
  try {
    directory.transaction(() => {
      directory.run("UPDATE sessions SET last_used_at = ? WHERE id = ?", time, id);
      directory.run("UPDATE identities SET last_login_at = ? WHERE id = ?", time, userId);
    });
  } catch {
    // Users can still read when the disk is full.
  }
}

/** Returns all sessions of the user, the given one first. */
export function sessionsOf(
  { directory, now }: Service,
  { id, userId }: Session,
): SignedInSession[] {
  const ended = new Date(now().getTime() - SESSION_IDLE_MS).toISOString();
  directory.run("DELETE FROM sessions WHERE last_used_at < ?", ended);
  return directory
    .all<SignedInSession>(
      `SELECT id, device, created_at, last_used_at FROM sessions WHERE user_id = ?
       ORDER BY id = ? DESC, last_used_at DESC`,
      userId,
      id,
    )
    .map((session) => ({ ...session, current: session.id === id }));
}

export function endSession({ directory }: Service, { id, userId }: Session): void {
  directory.run("DELETE FROM sessions WHERE id = ? AND user_id = ?", id, userId);
}

/**
 * Ends all sign-ins of a user except one, and then what works in the account without a session. `change` runs in the same
 * transaction, so that nobody signs in between a new password and the end of the sessions. Returns how many were ended.
 */
export async function endSessions(
  service: Service,
  userId: string,
  { except = "", change = () => {} } = {},
): Promise<number> {
  const { directory } = service;
  const ended = directory.transaction(() => {
    change();
    return directory.run("DELETE FROM sessions WHERE user_id = ? AND id <> ?", userId, except);
  });
  await service.signOutOthers(userId);
  return ended;
}

/**
 * Returns a readable name of the device. Desktops send the URL-encoded name of the computer: "Halvery/1.0
 * (Maya's%20PC)".
 */
export function deviceName(userAgent = ""): string {
  const computer = /^Halvery\/\S+ \((.+)\)$/.exec(userAgent)?.[1];
  const name = computer ? `Halvery on ${querystring.unescape(computer)}` : userAgent;
  return name.slice(0, 100) || "Unknown device";
}
