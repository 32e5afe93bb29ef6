/**
 * A computer where somebody has signed in before can show so. Strangers' guesses don't lock them out there. What it
 * shows opens nothing by itself.
 */
import { randomUUID } from "node:crypto";
import { jwtVerify, SignJWT } from "jose";
import type { Service } from "../service.ts";

export interface KnownComputer {
  id: string;
  users: string[];
}

/** Several people may share a computer. */
const MOST_USERS = 20;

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

/** What the computer shows from now on. */
export function proofOfComputer(
  { directory }: Service,
  { id, users }: KnownComputer,
  userId: string,
): Promise<string> {
  const others = users.filter((user) => user !== userId).slice(1 - MOST_USERS);
  return new SignJWT({ computer: { id, users: [...others, userId] } })
    .setProtectedHeader({ alg: "HS256" })
    .sign(directory.tokenKey);
}
