/** Sessions: a signed token names one, and the directory says whether it still lasts. */
import { randomUUID } from "node:crypto";
import { jwtVerify, SignJWT } from "jose";
import { refuse } from "../http/refusal.ts";
import type { Directory } from "./directory.ts";

export interface Session {
  id: string;
  userId: string;
}

export async function startSession(
  directory: Directory,
  userId: string,
  device: string | null,
  now: Date,
): Promise<string> {
  const id = randomUUID();
  const time = now.toISOString();
  directory.run(
    "INSERT INTO sessions (id, user_id, device, created_at, last_seen_at) VALUES (?, ?, ?, ?, ?)",
    id,
    userId,
    device,
    time,
    time,
  );
  return new SignJWT({ userId, sid: id })
    .setProtectedHeader({ alg: "HS256" })
    .setIssuedAt(now)
    .sign(directory.tokenKey);
}

/** The session of a request; refuses in the words by which a desktop knows that it must sign in again. */
export async function sessionOf(
  directory: Directory,
  header: string | undefined,
): Promise<Session> {
  const token = /^Bearer (\S+)$/.exec(header ?? "")?.[1];
  if (!token) throw refuse("UNAUTHORIZED", "Missing bearer token. Sign in again.");
  const claims = await jwtVerify(token, directory.tokenKey, { algorithms: ["HS256"] }).catch(() => {
    throw refuse("UNAUTHORIZED", "Token invalid or expired. Sign in again.");
  });
  const { userId, sid } = claims.payload;
  if (typeof userId !== "string" || typeof sid !== "string") {
    throw refuse("UNAUTHORIZED", "Token missing subject. Sign in again.");
  }
  const lasting = directory.get(
    "SELECT id FROM sessions WHERE id = ? AND user_id = ? AND ended_at IS NULL",
    sid,
    userId,
  );
  if (!lasting) throw refuse("UNAUTHORIZED", "Session ended. Sign in again.");
  return { id: sid, userId };
}
