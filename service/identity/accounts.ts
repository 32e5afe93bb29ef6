/** Making an account: its line in the directory and its own file. */
import { randomUUID } from "node:crypto";
import { refuse } from "../http/refusal.ts";
import type { Service } from "../service.ts";
import { hashPassword } from "./passwords.ts";

export interface NewIdentity {
  email: string;
  password: string;
  display_name?: string | null;
}

export async function createIdentity(
  service: Service,
  { email, password }: NewIdentity,
): Promise<{ id: string; email: string }> {
  const { directory } = service;
  const hash = await hashPassword(password);
  const id = randomUUID();
  // The file first: an account in the directory can always be opened.
  service.account(id);
  const added = directory.run(
    "INSERT OR IGNORE INTO identities (id, email, password_hash, created_at) VALUES (?, ?, ?, ?)",
    id,
    email,
    hash,
    service.now().toISOString(),
  );
  if (!added)
    throw refuse("EMAIL_TAKEN", "There is an account with this address already. Sign in.");
  return { id, email };
}
