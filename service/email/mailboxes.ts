/** The user's mailboxes: their servers, who may stand as the sender, and the sealed way to sign in. */
import type { MailboxBody, MailboxRecord, SignatureFields } from "../../domain/api/email.ts";
import { columnList, columnsOf } from "../../domain/rows/sql.ts";
import { withOthersChanges } from "../ground/records/changes.ts";
import { refuse } from "../ground/refusal.ts";
import { type Account, deletionStamp, insert, type Tx, update } from "../ground/store/account.ts";
import type { Secrets } from "../ground/store/secrets.ts";
import type { Db } from "../ground/store/sqlite.ts";
import { sendsAgain } from "./queue.ts";

/** What the service needs to sign in: the password, or what Microsoft gave after the user signed in there. */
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

/** Without an id, the first one. */
export function mailboxById(db: Db, id?: string | null): Mailbox {
  const all = mailboxes(db);
  const found = id ? all.find((mailbox) => mailbox.id === id) : all[0];
  if (found) return found;
  if (all.length > 0) throw refuse("NOT_FOUND", "This mailbox is no longer connected.");
  // Desktops look for the first sentence, so keep its words.
  throw refuse("EMAIL_NOT_CONFIGURED", "No email account configured. Connect one first.");
}

/** An address that is known already, also one that was disconnected, keeps its mailbox and its mail. */
export function connectMailbox(
  tx: Tx,
  secrets: Secrets,
  fields: Omit<MailboxBody, "password">,
  secret: MailSecret,
  provider: Mailbox["provider"] = "imap",
): string {
  const row = { ...fields, provider, last_sync_at: null, last_sync_error: null };
  const known = tx.get<{ id: string; imap_host: string | null }>(
    `SELECT id, imap_host FROM email_accounts WHERE lower(email_address) = lower(?)
     ORDER BY deleted_at IS NOT NULL, deleted_at DESC LIMIT 1`,
    fields.email_address,
  );
  if (known) tx.run("UPDATE email_accounts SET deleted_at = NULL WHERE id = ?", known.id);
  if (known) update(tx, "email_accounts", known.id, row);
  // Another server numbers its mail anew, though it may call its numbering the same.
  if (known && known.imap_host !== fields.imap_host) {
    tx.run("UPDATE email_folders SET uid_validity = '' WHERE account_id = ?", known.id);
  }
  const id = known?.id ?? insert(tx, "email_accounts", row);
  keepSecret(tx, secrets, mailboxById(tx, id), secret);
  sendsAgain(tx, id);
  return id;
}

export function keepSecret(tx: Tx, secrets: Secrets, mailbox: Mailbox, secret: MailSecret): void {
  tx.run(
    `INSERT INTO email_secrets (account_id, sealed) VALUES (?, ?)
     ON CONFLICT (account_id) DO UPDATE SET sealed = excluded.sealed`,
    mailbox.id,
    secrets.seal(JSON.stringify(secret), ownerOf(tx.userId, mailbox)),
  );
}

/** Null when the user has to enter it again. */
export function secretOf(account: Account, secrets: Secrets, mailbox: Mailbox): MailSecret | null {
  const row = account.get<{ sealed: Uint8Array }>(
    "SELECT sealed FROM email_secrets WHERE account_id = ?",
    mailbox.id,
  );
  if (!row) return null;
  try {
    return JSON.parse(secrets.open(row.sealed, ownerOf(account.id, mailbox)));
  } catch {
    // Sealed with another key, or for other servers: a restored backup may name any.
    return null;
  }
}

function ownerOf(accountId: string, mailbox: Mailbox): string {
  const { id, username, imap_host, imap_port, smtp_host, smtp_port } = mailbox;
  return JSON.stringify([accountId, id, username, imap_host, imap_port, smtp_host, smtp_port]);
}

export function setSignature(
  tx: Tx,
  id: string,
  body: Partial<SignatureFields> & { before?: Partial<SignatureFields> },
): void {
  update(tx, "email_accounts", id, withOthersChanges(mailboxById(tx, id), body));
}

/**
 * Its mail stays, and its aliases for the day when it is connected again. Nothing is sent from it any more, and its
 * password is forgotten.
 */
export function disconnectMailbox(tx: Tx, id: string): void {
  tx.run("DELETE FROM email_secrets WHERE account_id = ?", id);
  update(tx, "email_accounts", id, { deleted_at: deletionStamp(tx) });
}

export interface Sender {
  address: string;
  name: string | null;
}

/** Refuses an address that is neither the mailbox's own nor one of its aliases. */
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

/** All addresses, in lower case, that stand for the user. */
export function ownAddresses(db: Db): Set<string> {
  const rows = db.all<{ address: string }>(
    `SELECT lower(email_address) AS address FROM email_accounts WHERE deleted_at IS NULL
     UNION SELECT lower(email_address) FROM email_send_as WHERE deleted_at IS NULL`,
  );
  return new Set(rows.map(({ address }) => address));
}
