/** The one file that knows who may sign in, and where each is signed in. No client's SQL ever reaches it. */

import { runMigrations } from "../store/migrations.ts";
import { type Connection, openSqlite } from "../store/sqlite.ts";
import { directoryMigrations } from "./schema.ts";

export interface Identity {
  id: string;
  email: string;
  /** Null for who has only ever signed in with Google. */
  password_hash: string | null;
  google_id: string | null;
  email_verified_at: string | null;
  /** The name in the addresses of the user's public pages. */
  slug: string | null;
  is_admin: number;
  /** Sealed for the identity's id. Set before the first code has been checked. */
  mfa_secret: Uint8Array | null;
  mfa_enabled_at: string | null;
  /** The time step of the last code used: no code is good twice. */
  mfa_last_step: number;
  /** The caller, until the address is confirmed. */
  signed_up_from: string | null;
  created_at: string;
  /** The last use, to some minutes. */
  last_login_at: string | null;
}

export interface Directory extends Connection {
  /** Signs session tokens. */
  readonly tokenKey: Uint8Array;
}

export function openDirectory(path: string, tokenKey: Uint8Array): Directory {
  const connection = openSqlite(path);
  runMigrations(connection, directoryMigrations);
  leaveNoTraces(connection);
  return { ...connection, tokenKey };
}

/** SQLite only marks what was deleted as free: names and addresses would stay in the file. */
function leaveNoTraces(connection: Connection): void {
  const { raw } = connection;
  raw.exec("PRAGMA secure_delete = ON");
  const isClean = connection.get<{ application_id: number }>("PRAGMA application_id");
  if (isClean?.application_id || !connection.get("SELECT 1 FROM identities LIMIT 1")) return;
  try {
    // Once, for the time before this.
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

/** From then on the password is enough. */
export function endTwoFactor(directory: Directory, userId: string): void {
  directory.transaction(() => {
    directory.run(
      "UPDATE identities SET mfa_secret = NULL, mfa_enabled_at = NULL WHERE id = ?",
      userId,
    );
    directory.run("DELETE FROM recovery_codes WHERE user_id = ?", userId);
  });
}
