/**
 * Where messages lie on the mail server. One may have copies in several folders, as all mail of some providers has, so it
 * is only gone from the server when the last of them is.
 */
import type { ImapFlow } from "../ground/providers/mail-servers.ts";
import { insert, type Tx } from "../ground/store/account.ts";
import type { Db } from "../ground/store/sqlite.ts";

export interface Place {
  folder_id: string;
  uid: number;
}

export interface Numbered {
  path: string;
  uid_validity: string;
}

const IN_INBOX = `EXISTS (
  SELECT 1 FROM email_places p JOIN email_folders f ON f.id = p.folder_id
  WHERE p.message_id = email_messages.id AND upper(f.path) = 'INBOX')`;

/** Notes that a known message lies there, and takes over what this says of it. */
export function foundAt(tx: Tx, id: string, place: Place, isSeen: boolean): void {
  const wasInInbox = tx.get(`SELECT 1 FROM email_messages WHERE id = ? AND ${IN_INBOX}`, id);
  putAt(tx, id, place);
  // Where the user has put it here stays, unless it has come back into the inbox of the server.
  if (!wasInInbox) {
    tx.run(
      `UPDATE email_messages SET folder = 'inbox', is_gone = 0 WHERE id = ? AND ${IN_INBOX}`,
      id,
    );
  }
  takeMark(tx, place, isSeen);
}

/** It may have been there before the server numbered the folder anew, or could read it. */
export function putAt(tx: Tx, message_id: string, { folder_id, uid }: Place): void {
  // Each by its own index: asked in one, all of the folder is looked through for every letter.
  tx.run("DELETE FROM email_places WHERE folder_id = ? AND uid = ?", folder_id, uid);
  tx.run(
    "DELETE FROM email_places WHERE message_id = ? AND +folder_id = ? AND uid IS NULL",
    message_id,
    folder_id,
  );
  insert(tx, "email_places", { folder_id, uid, message_id });
}

/** For a message that can't be read now. Answers whether that is new. */
export function putAside(tx: Tx, { folder_id, uid }: Place, is_new: boolean): boolean {
  const known = tx.run("DELETE FROM email_places WHERE folder_id = ? AND uid = ?", folder_id, uid);
  insert(tx, "email_places", { folder_id, uid, is_new });
  return known === 0;
}

/** The copy in the inbox counts before the others, and what the user has just done here before the server. */
export function takeMark(tx: Tx, { folder_id, uid }: Place, isRead: boolean): void {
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
 * What has left its folder on the server was moved or deleted there. Here it goes from the inbox to the archive, since the
 * history with a customer is worth more than a tidy list. What nobody has read yet is looked for first (`gone.ts`).
 */
export function leavePlaces(tx: Tx, places: { id: string }[]): void {
  const left = tx.all<{ message_id: string }>(
    "DELETE FROM email_places WHERE id IN (SELECT value FROM json_each(?)) RETURNING message_id",
    JSON.stringify(places.map(({ id }) => id)),
  );
  for (const { message_id } of left) {
    tx.run(
      `UPDATE email_messages SET folder = iif(is_read, 'archive', folder), is_gone = NOT is_read
       WHERE id = ? AND folder = 'inbox' AND NOT ${IN_INBOX}`,
      message_id,
    );
  }
}

/** One of the places of a message from which it can be read. */
export function placeOf(db: Db, messageId: string): (Numbered & { uid: number }) | undefined {
  return db.get(
    `SELECT f.path, f.uid_validity, p.uid FROM email_places p JOIN email_folders f ON f.id = p.folder_id
     WHERE p.message_id = ? AND p.uid IS NOT NULL ORDER BY upper(f.path) = 'INBOX' DESC LIMIT 1`,
    messageId,
  );
}

/** Whether the numbers of the open folder still mean the same messages. */
export function isNumberedAs(client: ImapFlow, { uid_validity }: Numbered): boolean {
  return client.mailbox !== false && client.mailbox.uidValidity.toString() === uid_validity;
}
