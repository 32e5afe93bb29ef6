import { randomUUID } from "node:crypto";
import type { Context } from "hono";
import type { ServiceUser } from "../../../domain/api/identity.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { deleteOutboxMails } from "../mail/mail.ts";
import { refuse } from "../refusal.ts";
import type { Service } from "../service.ts";
import { updateUser } from "../settings/profile.ts";
import { addToAdminLog, deleteFromAdminLog } from "./admin-log.ts";
import { type Identity, identityById } from "./directory.ts";
import { assertMaySignUp } from "./sign-up-rules.ts";
import { resetTries } from "./tries.ts";

export interface NewAccount {
  email: string;
  passwordHash?: string;
  googleId?: string;
  /** Whether the user has shown that the email address is theirs. */
  confirmed: boolean;
  /** The caller's address. It counts against the caller's limit until the email address is confirmed. */
  signed_up_from?: string;
  display_name?: string | null;
  first_name?: string | null;
  last_name?: string | null;
}

const UNCONFIRMED_KEPT_MS = 7 * DAY_MS;
const DELETE_BATCH_SIZE = 3;
const MAX_UNCONFIRMED_PER_CALLER = 50;
/** For all callers together, because one person may have thousands of addresses. Each account needs two megabytes. */
const MAX_UNCONFIRMED = 2_000;

export function createAccount(
  service: Service,
  c: Context,
  { email, passwordHash, googleId, confirmed, signed_up_from, ...names }: NewAccount,
): ServiceUser {
  assertMaySignUp(service, c, email);
  const { directory } = service;
  const id = randomUUID();
  const time = service.now().toISOString();
  deleteUnconfirmed(service);
  assertFewUnconfirmed(service, signed_up_from);
  // If creating the file fails, the row isn't stored either. An account in the directory without a file counts as
  // lost.
  const isAdded = directory.transaction(() => {
    const added = directory.run(
      `INSERT OR IGNORE INTO identities
         (id, email, password_hash, google_id, email_verified_at, signed_up_from, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
      id,
      email,
      passwordHash,
      googleId,
      confirmed ? time : null,
      signed_up_from,
      time,
    );
    if (!added) return false;
    service.createAccountFile(id);
    addToAdminLog(service, { kind: "signup", text: "Signed up", userId: id });
    return true;
  });
  if (!isAdded) {
    throw refuse("EMAIL_TAKEN", "There is an account with this address already. Sign in.");
  }
  try {
    return updateUser(service, id, names);
  } catch (error) {
    deleteAccount(service, id);
    throw error;
  }
}

/**
 * Signs up again with an address that was never confirmed. Otherwise a stranger who entered the address first could
 * keep its owner out.
 */
export function signUpAgain(
  service: Service,
  c: Context,
  { id, email }: Pick<Identity, "id" | "email">,
  {
    passwordHash,
    signed_up_from,
    ...names
  }: Pick<NewAccount, "passwordHash" | "signed_up_from" | "display_name">,
): ServiceUser {
  assertMaySignUp(service, c, email);
  service.directory.run(
    `UPDATE identities SET password_hash = ?, signed_up_from = ?, created_at = ?
     WHERE id = ? AND email_verified_at IS NULL`,
    passwordHash,
    signed_up_from,
    service.now().toISOString(),
    id,
  );
  return updateUser(service, id, names);
}

/**
 * Deletes old accounts whose address was never confirmed. Nobody has worked in them, and they could otherwise fill
 * the disk and block addresses of other people.
 */
function deleteUnconfirmed(service: Service): void {
  const outdated = service.directory.all<{ id: string }>(
    `WITH waiting AS (SELECT id, created_at FROM identities
       WHERE email_verified_at IS NULL AND last_login_at IS NULL ORDER BY created_at DESC)
     SELECT id FROM waiting WHERE created_at < ?
     UNION SELECT id FROM (SELECT id FROM waiting LIMIT -1 OFFSET ${MAX_UNCONFIRMED - 1})
     LIMIT ${DELETE_BATCH_SIZE}`,
    new Date(service.now().getTime() - UNCONFIRMED_KEPT_MS).toISOString(),
  );
  for (const { id } of outdated) deleteAccount(service, id);
}

/** True if nobody has ever worked in the account, because its address was never confirmed. */
export const isUnused = ({ email_verified_at, last_login_at }: Identity): boolean =>
  !email_verified_at && !last_login_at;

/** Closes an account that was in use. Returns what the user has to know about things that are left at providers. */
export async function closeAccount(service: Service, id: string): Promise<string | null> {
  const { message, retryData } = await service.cleanUpOutside(service.account(id));
  deleteAccount(service, id, retryData);
  return message;
}

function assertFewUnconfirmed({ directory }: Service, caller: string | undefined): void {
  if (caller === undefined) return;
  const sql = "SELECT count(*) AS count FROM identities WHERE signed_up_from = ?";
  const waiting = directory.get<{ count: number }>(sql, caller)?.count ?? 0;
  if (waiting < MAX_UNCONFIRMED_PER_CALLER) return;
  throw refuse(
    "RATE_LIMITED",
    "Too many accounts from your network wait for somebody to confirm their address. Those who signed up can do so by the link in their mail.",
  );
}

/**
 * Deletes an account and everything that signs in to it. Its file is deleted now or, if that fails, at the next
 * start.
 */
export function deleteAccount(
  service: Service,
  id: string,
  retryData: Uint8Array | null = null,
): void {
  const { directory } = service;
  const { email } = identityById(directory, id);
  directory.transaction(() => {
    directory.run("INSERT INTO removed_accounts VALUES (?)", id);
    if (retryData) {
      const since = service.now().toISOString();
      directory.run("INSERT INTO leaving_accounts VALUES (?, ?, ?)", id, since, retryData);
    }
    deleteFromAdminLog(directory, id);
    directory.run("DELETE FROM identities WHERE id = ?", id);
  });
  for (const what of ["login", "mail"]) resetTries(service, `${what}:${email}`);
  // The journal of the database would still contain the deleted rows.
  directory.raw.exec("PRAGMA wal_checkpoint(TRUNCATE)");
  deleteOutboxMails(service, email);
  service.removeAccount(id);
}
