/** Reads and changes the user's mailboxes with their servers, sender addresses and encrypted passwords. */
import type { MailboxBody, MailboxRecord, SignatureFields } from "../../domain/api/email.ts";
import { columnList, columnsOf } from "../../domain/rows/sql.ts";
import { mergeWithStored } from "../core/records/changes.ts";
import { refuse } from "../core/refusal.ts";
import { type Account, deletionStamp, insert, type Tx, update } from "../core/store/account.ts";
import type { Secrets } from "../core/store/secrets.ts";
import type { Db } from "../core/store/sqlite.ts";
import { resumeMailbox } from "./queue.ts";

/** The secret for signing in: the password, or the token that Microsoft has given after the user signed in there. */
export type MailSecret = { password: string } | { refresh_token: string };

export type Mailbox = Omit<MailboxRecord, "has_smtp_password" | "can_track">;

const COLUMNS = columnList<Mailbox>(
  columnsOf("email_accounts", [
    "id",
    "email_address",
    "display_name",
    "imap_host",
    "imap_port",
    "imap_secure",
    "smtp_host",
    "smtp_port",
    "smtp_secure",
    "username",
    "provider",
    "signature_html",
    "signature_text",
    "last_sync_at",
    "last_sync_error",
    "send_error",
    "folders_left_out",
  ]),
);

export function mailboxes(db: Db): Mailbox[] {
  return db
    .all<Mailbox>(
      `SELECT ${COLUMNS} FROM email_accounts WHERE deleted_at IS NULL ORDER BY created_at, id`,
    )
    .map((row) => ({
      ...row,
      imap_host: row.imap_host ?? "",
      imap_port: row.imap_port ?? 993,
      imap_secure: Boolean(row.imap_secure ?? 1),
      smtp_host: row.smtp_host ?? "",
      smtp_port: row.smtp_port ?? 587,
      smtp_secure: Boolean(row.smtp_secure ?? 1),
      username: row.username ?? "",
    }));
}

/** Returns the first mailbox if no id is given. */
export function mailboxById(db: Db, id?: string | null): Mailbox {
  const all = mailboxes(db);
  const found = id ? all.find((mailbox) => mailbox.id === id) : all[0];
  if (found) return found;
  if (all.length > 0) throw refuse("NOT_FOUND", "This mailbox is no longer connected.");
  // Desktops look for the first sentence, so keep its words.
  throw refuse("EMAIL_NOT_CONFIGURED", "No email account configured. Connect one first.");
}

/** Connects a mailbox. If its address was connected before, it keeps its emails. */
export function connectMailbox(
  tx: Tx,
  secrets: Secrets,
  fields: Omit<MailboxBody, "password">,
  secret: MailSecret,
  provider: Mailbox["provider"] = "imap",
): string {
  const row = { ...fields, provider, last_sync_at: null, last_sync_error: null };
  const former = tx.get<{ id: string; imap_host: string | null }>(
    `SELECT id, imap_host FROM email_accounts WHERE lower(email_address) = lower(?)
     ORDER BY deleted_at IS NOT NULL, deleted_at DESC LIMIT 1`,
    fields.email_address,
  );
  if (former) tx.run("UPDATE email_accounts SET deleted_at = NULL WHERE id = ?", former.id);
  if (former) update(tx, "email_accounts", former.id, row);
  // Another server has other message numbers, even if its `uid_validity` happens to be the same.
  if (former && former.imap_host !== fields.imap_host) {
    tx.run("UPDATE email_folders SET uid_validity = '' WHERE account_id = ?", former.id);
  }
  const id = former?.id ?? insert(tx, "email_accounts", row);
  saveSecret(tx, secrets, mailboxById(tx, id), secret);
  resumeMailbox(tx, id);
  return id;
}

export function saveSecret(tx: Tx, secrets: Secrets, mailbox: Mailbox, secret: MailSecret): void {
  tx.run(
    `INSERT INTO email_secrets (account_id, sealed) VALUES (?, ?)
     ON CONFLICT (account_id) DO UPDATE SET sealed = excluded.sealed`,
    mailbox.id,
    secrets.seal(JSON.stringify(secret), secretContext(tx.userId, mailbox)),
  );
}

/** Returns null if the user has to enter the password again. */
export function secretOf(account: Account, secrets: Secrets, mailbox: Mailbox): MailSecret | null {
  const row = account.get<{ sealed: Uint8Array }>(
    "SELECT sealed FROM email_secrets WHERE account_id = ?",
    mailbox.id,
  );
  if (!row) return null;
  try {
    return JSON.parse(secrets.open(row.sealed, secretContext(account.id, mailbox)));
  } catch {
    // The password was encrypted with another key or for other servers. A restored backup may name any server.
    return null;
  }
}

function secretContext(accountId: string, mailbox: Mailbox): string {
  const { id, username, imap_host, imap_port, smtp_host, smtp_port } = mailbox;
  return JSON.stringify([accountId, id, username, imap_host, imap_port, smtp_host, smtp_port]);
}

export function setSignature(
  tx: Tx,
  id: string,
  body: Partial<SignatureFields> & { before?: Partial<SignatureFields> },
): void {
  update(tx, "email_accounts", id, mergeWithStored(mailboxById(tx, id), body));
}

/**
 * Disconnects a mailbox and deletes its password, so that nothing is sent from it any more. Its emails stay, and so do
 * its aliases in case it is connected again.
 */
export function disconnectMailbox(tx: Tx, id: string): void {
  tx.run("DELETE FROM email_secrets WHERE account_id = ?", id);
  update(tx, "email_accounts", id, { deleted_at: deletionStamp(tx) });
}

export interface Sender {
  address: string;
  name: string | null;
}

/** Refuses addresses that don't belong to the mailbox. */
export function senderOf(db: Db, mailbox: Mailbox, address?: string | null): Sender {
  const own = { address: mailbox.email_address, name: mailbox.display_name };
  if (!address || address.toLowerCase() === own.address.toLowerCase()) return own;
  const alias = db.get<Sender>(
    `SELECT email_address AS address, display_name AS name FROM email_send_as
     WHERE account_id = ? AND lower(email_address) = lower(?) AND deleted_at IS NULL`,
    mailbox.id,
    address,
  );
  if (alias) return alias;
  throw refuse(
    "INVALID_BODY",
    `${mailbox.email_address} may not send as ${address}. Add it under Settings → Email first.`,
  );
}

/** Returns them in lower case. */
export function ownAddresses(db: Db): Set<string> {
  const rows = db.all<{ address: string }>(
    `SELECT lower(email_address) AS address FROM email_accounts WHERE deleted_at IS NULL
     UNION SELECT lower(email_address) FROM email_send_as WHERE deleted_at IS NULL`,
  );
  return new Set(rows.map(({ address }) => address));
}
