/**
 * Stores the positions of messages on the mail server. A message may have copies in several folders, for example in
 * "All mail", so it is deleted on the server only when the last copy is.
 */
import type { ImapFlow } from "../core/providers/mail-servers.ts";
import { insert, type Tx } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";

export interface MailboxPosition {
  folder_id: string;
  uid: number;
}

export interface FolderNumbering {
  path: string;
  uid_validity: string;
}

const IN_INBOX = `EXISTS (
  SELECT 1 FROM email_places p JOIN email_folders f ON f.id = p.folder_id
  WHERE p.message_id = email_messages.id AND upper(f.path) = 'INBOX')`;

/** Stores a position of a known message, and takes over its folder and read mark. */
export function updatePosition(
  tx: Tx,
  id: string,
  position: MailboxPosition,
  isSeen: boolean,
): void {
  const wasInInbox = tx.get(`SELECT 1 FROM email_messages WHERE id = ? AND ${IN_INBOX}`, id);
  savePosition(tx, id, position);
  // Keep the folder that the user has chosen here, unless the message is in the server's inbox again.
  if (!wasInInbox) {
    tx.run(
      `UPDATE email_messages SET folder = 'inbox', is_gone = 0 WHERE id = ? AND ${IN_INBOX}`,
      id,
    );
  }
  takeReadMark(tx, position, isSeen);
}

/** Replaces the position from before the server renumbered the folder or could read the message. */
export function savePosition(
  tx: Tx,
  message_id: string,
  { folder_id, uid }: MailboxPosition,
): void {
  // Two statements, because one would search the whole folder for each message.
  tx.run("DELETE FROM email_places WHERE folder_id = ? AND uid = ?", folder_id, uid);
  tx.run(
    "DELETE FROM email_places WHERE message_id = ? AND +folder_id = ? AND uid IS NULL",
    message_id,
    folder_id,
  );
  insert(tx, "email_places", { folder_id, uid, message_id });
}

/** Remembers a message that can't be read now. Returns whether it is new. */
export function saveUnreadable(
  tx: Tx,
  { folder_id, uid }: MailboxPosition,
  is_new: boolean,
): boolean {
  const deletedCount = tx.run(
    "DELETE FROM email_places WHERE folder_id = ? AND uid = ?",
    folder_id,
    uid,
  );
  insert(tx, "email_places", { folder_id, uid, is_new });
  return deletedCount === 0;
}

/**
 * Takes over a read mark from the server. The copy in the inbox counts more than others, and a change that the user has
 * just made here counts more than the server.
 */
export function takeReadMark(tx: Tx, { folder_id, uid }: MailboxPosition, isRead: boolean): void {
  tx.run(
    `UPDATE email_messages SET is_read = ?1
     WHERE id = (SELECT message_id FROM email_places WHERE folder_id = ?2 AND uid = ?3)
       AND is_read <> ?1 AND seen_waits = 0 AND direction = 'inbound'
       AND (NOT ${IN_INBOX} OR (SELECT upper(path) FROM email_folders WHERE id = ?2) = 'INBOX')`,
    isRead,
    folder_id,
    uid,
  );
}

/**
 * Removes positions of messages that were moved or deleted on the server. Here these go from the inbox to the archive
 * instead of being deleted, because the history with a customer is worth more than a tidy list. Unread messages are
 * searched for first (`missing-messages.ts`).
 */
export function deletePositions(tx: Tx, positions: { id: string }[]): void {
  const deleted = tx.all<{ message_id: string }>(
    "DELETE FROM email_places WHERE id IN (SELECT value FROM json_each(?)) RETURNING message_id",
    JSON.stringify(positions.map(({ id }) => id)),
  );
  for (const { message_id } of deleted) {
    tx.run(
      `UPDATE email_messages SET folder = iif(is_read, 'archive', folder), is_gone = NOT is_read
       WHERE id = ? AND folder = 'inbox' AND NOT ${IN_INBOX}`,
      message_id,
    );
  }
}

export function positionOf(
  db: Db,
  messageId: string,
): (FolderNumbering & { uid: number }) | undefined {
  return db.get(
    `SELECT f.path, f.uid_validity, p.uid FROM email_places p JOIN email_folders f ON f.id = p.folder_id
     WHERE p.message_id = ? AND p.uid IS NOT NULL ORDER BY upper(f.path) = 'INBOX' DESC LIMIT 1`,
    messageId,
  );
}

/** Returns whether the numbers in the open folder still mean the same messages. */
export function hasSameNumbering(client: ImapFlow, { uid_validity }: FolderNumbering): boolean {
  return client.mailbox !== false && client.mailbox.uidValidity.toString() === uid_validity;
}
