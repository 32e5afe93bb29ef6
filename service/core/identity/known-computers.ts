/**
 * Recognizes computers where a user has signed in before, so that strangers' guesses don't lock the user out there.
 * The token alone doesn't sign anybody in.
 */
import { randomUUID } from "node:crypto";
import { jwtVerify, SignJWT } from "jose";
import type { Service } from "../service.ts";

export interface KnownComputer {
  id: string;
  users: string[];
}

const MAX_USERS = 20;

export async function readComputer(
  { directory, now }: Service,
  proof: string | undefined,
): Promise<KnownComputer> {
  const read = await jwtVerify<{ computer?: KnownComputer }>(proof ?? "", directory.tokenKey, {
    algorithms: ["HS256"],
    currentDate: now(),
  }).catch(() => null);
  return read?.payload.computer ?? { id: randomUUID(), users: [] };
}

export function makeComputerToken(
  { directory }: Service,
  { id, users }: KnownComputer,
  userId: string,
): Promise<string> {
  const others = users.filter((user) => user !== userId).slice(1 - MAX_USERS);
  return new SignJWT({ computer: { id, users: [...others, userId] } })
    .setProtectedHeader({ alg: "HS256" })
    .sign(directory.tokenKey);
}
