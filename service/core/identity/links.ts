/** Makes and checks the links in our emails. Each works once and expires. */

import { randomBytes } from "node:crypto";
import { HOUR_MS } from "../../../domain/durations.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { hashToken } from "../store/secrets.ts";

const LINK_VALID_MS = {
  "confirm-email": 72 * HOUR_MS,
  "change-email": 24 * HOUR_MS,
  "reset-password": HOUR_MS,
};

export type LinkPurpose = keyof typeof LINK_VALID_MS;

export interface Link {
  user_id: string;
  email: string;
}

export function makeLink(
  { directory, now, publicUrl }: Service,
  purpose: LinkPurpose,
  { user_id, email }: Link,
): string {
  const token = randomBytes(32).toString("base64url");
  directory.run("DELETE FROM links WHERE expires_at <= ?", now().toISOString());
  directory.run(
    "INSERT INTO links (hash, user_id, purpose, email, expires_at) VALUES (?, ?, ?, ?, ?)",
    hashToken(token),
    user_id,
    purpose,
    email,
    new Date(now().getTime() + LINK_VALID_MS[purpose]).toISOString(),
  );
  return `${publicUrl}/account/${purpose}?token=${token}`;
}

export function openLink({ directory, now }: Service, purpose: LinkPurpose, token: string): Link {
  const link = directory.get<Link>(
    "SELECT user_id, email FROM links WHERE hash = ? AND purpose = ? AND expires_at > ?",
    hashToken(token),
    purpose,
    now().toISOString(),
  );
  if (link) return link;
  throw refuse("LINK_EXPIRED", "This link was used already, or it is too old. Ask for a new one.");
}

/** Makes links invalid that were sent before. Call it when the login or the password changes. */
export function deleteLinks({ directory }: Service, userId: string, purpose?: LinkPurpose): void {
  directory.run(
    "DELETE FROM links WHERE user_id = ? AND purpose = coalesce(?, purpose)",
    userId,
    purpose ?? null,
  );
}
