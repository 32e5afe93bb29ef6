/** The database of all accounts and sessions. SQL of clients never reaches it. */

import { runMigrations } from "../store/migrations.ts";
import { type Connection, openSqlite } from "../store/sqlite.ts";
import { directoryMigrations } from "./schema.ts";

export interface Identity {
  id: string;
  email: string;
  /** Null for users who have only signed in with Google. */
  password_hash: string | null;
  google_id: string | null;
  email_verified_at: string | null;
  slug: string | null;
  is_admin: number;
  /** Encrypted for the identity's id. It is stored before the first code was checked. */
  mfa_secret: Uint8Array | null;
  mfa_enabled_at: string | null;
  /** The time step of the last used code, so that no code works twice. */
  mfa_last_step: number;
  /** The caller's address, until the email address is confirmed. */
  signed_up_from: string | null;
  created_at: string;
  /** The last use, accurate to some minutes. */
  last_login_at: string | null;
}

export interface Directory extends Connection {
  readonly tokenKey: Uint8Array;
}

export function openDirectory(path: string, tokenKey: Uint8Array): Directory {
  const connection = openSqlite(path);
  runMigrations(connection, directoryMigrations);
  overwriteDeletedData(connection);
  return { ...connection, tokenKey };
}

/** Overwrites deleted data. Otherwise SQLite would keep deleted names and addresses in the file. */
function overwriteDeletedData(connection: Connection): void {
  const { raw } = connection;
  raw.exec("PRAGMA secure_delete = ON");
  const isClean = connection.get<{ application_id: number }>("PRAGMA application_id");
  if (isClean?.application_id || !connection.get("SELECT 1 FROM identities LIMIT 1")) return;
  try {
    // Cleans files from older versions once.
    raw.exec("VACUUM; PRAGMA application_id = 1");
  } catch (error) {
    console.warn("[service] The list of accounts will be cleaned at another start:", error);
  }
}

export function identityById(directory: Directory, id: string): Identity {
  const identity = directory.get<Identity>("SELECT * FROM identities WHERE id = ?", id);
  if (!identity) throw new Error(`No identity ${id}.`);
  return identity;
}

export function identityByEmail(directory: Directory, email: string): Identity | undefined {
  return directory.get<Identity>("SELECT * FROM identities WHERE email = ?", email);
}

export function endTwoFactor(directory: Directory, userId: string): void {
  directory.transaction(() => {
    directory.run(
      "UPDATE identities SET mfa_secret = NULL, mfa_enabled_at = NULL WHERE id = ?",
      userId,
    );
    directory.run("DELETE FROM recovery_codes WHERE user_id = ?", userId);
  });
}
