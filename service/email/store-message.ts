/** Stores messages from a mail server: each only once, in its conversation, and with its contact. */

import type { EmailFolder } from "../../domain/api/email.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { quietIfOld } from "../core/store/restored.ts";
import { timeAfter } from "../core/store/times.ts";
import { logOnContact, publishEmailEvent } from "./contact-log.ts";
import { threadOf, writerOf } from "./find-thread.ts";
import { packHtml } from "./html.ts";
import { contactWith, linkEarlierReplies } from "./partner.ts";
import { sortAttachments } from "./pictures.ts";
import { type MailboxPosition, savePosition, updatePosition } from "./positions.ts";
import type { ReceivedAttachment, ReceivedMail } from "./read-mail.ts";

export interface ServerMessage {
  account_id: string;
  direction: "inbound" | "outbound";
  /** The user wrote this message. If they wrote to themselves, it is stored twice, as sent and as received. */
  isOwn: boolean;
  folder: Extract<EmailFolder, "inbox" | "sent" | "archive">;
  position: MailboxPosition | null;
  isSeen: boolean;
  receivedAt: string;
  /** True if the message has just arrived. Then the user gets a notice, and workflows start. */
  isNew: boolean;
  mail: ReceivedMail;
}

export const MAX_ATTACHMENT_BYTES = 25 * 1024 * 1024;

/** Returns the id if the message is new, otherwise null. `files` has the stored contents of its attachments. */
export function storeMessage(
  tx: Tx,
  message: ServerMessage,
  files: (string | null)[] = [],
): string | null {
  const { mail, account_id, direction, position, isSeen } = message;
  // Some programs give all their emails the same id, so compare the time and sender, too. The folder of sent emails may
  // also contain emails from others.
  const headerIds = [mail.headerId, ...(direction === "outbound" ? [mail.formerId] : [])];
  const stored = tx.get<{ id: string; header_id: string }>(
    `SELECT id, header_id FROM email_messages
     WHERE header_id IN (SELECT value FROM json_each(?1)) AND account_id = ?2 AND (direction = 'outbound' OR sent_at IS ?3)
       AND (direction = ?4 OR (NOT ?5 AND from_address IS ?6))
     ORDER BY direction = ?4 DESC`,
    JSON.stringify(headerIds),
    account_id,
    mail.sentAt,
    direction,
    message.isOwn,
    mail.from?.email,
  );
  const thread_root = mail.references[0] ?? mail.headerId;
  const isInbound = direction === "inbound";
  const partners = isInbound ? [writerOf(mail)].flatMap((writer) => writer ?? []) : mail.to;
  const { headerId: header_id, references } = mail;
  const people = [...mail.to, ...mail.cc];
  const thread = { account_id, header_id, references, partners, people };
  if (stored) {
    // Replies to this email contain its new id.
    if (stored.header_id !== mail.headerId) {
      update(tx, "email_messages", stored.id, { header_id: mail.headerId, thread_root });
      threadOf(tx, thread);
    }
    if (position) updatePosition(tx, stored.id, position, isSeen);
    return null;
  }

  const answered = mail.inReplyTo ?? mail.references.at(-1);
  const sender = isInbound ? mail.from : mail.to[0];
  const [partner] = partners;
  const contact_id =
    contactWith(tx, sender?.email, { answered, name: sender?.name }) ??
    contactWith(tx, partner?.email, { name: partner?.name });
  const thread_id = threadOf(tx, thread);
  const attachments = sortAttachments(mail);
  const id = insert(tx, "email_messages", {
    account_id,
    direction,
    folder: isHiddenFromUser(tx, message, contact_id) ? "inbox" : message.folder,
    is_read: isSeen || direction === "outbound",
    header_id: mail.headerId,
    thread_id,
    thread_root,
    in_reply_to: mail.inReplyTo,
    reference_ids: mail.references.join(" "),
    from_address: mail.from?.email,
    from_name: mail.from?.name,
    to_json: JSON.stringify(mail.to),
    cc_json: JSON.stringify(mail.cc),
    bcc_json: JSON.stringify(mail.bcc),
    reply_to_json: JSON.stringify(mail.replyTo),
    subject: mail.subject,
    is_automatic: mail.isAutomatic ?? false,
    contact_id,
    has_attachments: attachments.some((attachment) => attachment.disposition === "attachment"),
    sent_at: mail.sentAt,
    received_at: message.receivedAt,
    arrived_at: message.isNew ? tx.now : null,
    body_text: mail.text,
  });
  if (position) savePosition(tx, id, position);
  storeHtml(tx, id, mail.html ?? "");
  for (const [index, attachment] of attachments.entries())
    addAttachment(tx, id, attachment, files[index]);
  if (contact_id) {
    logOnContact(tx, id);
    linkEarlierReplies(tx, thread_id, message.receivedAt);
  }
  // This includes emails that the user has sent with another program.
  if (message.isNew) {
    const event = direction === "inbound" ? "email.received" : "email.sent";
    publishEmailEvent(quietIfOld(tx, message.receivedAt), id, event);
  }
  return id;
}

/**
 * 30 days, so that emails from a holiday still count as new. Older ones only look new because a whole folder was moved.
 */
const NEW_FOR_MS = 30 * DAY_MS;

/**
 * A rule on the server may move a customer's email to a folder where the user doesn't see it. It is shown in the inbox
 * then. Newsletters stay where they are.
 */
function isHiddenFromUser(tx: Tx, message: ServerMessage, contactId: string | null): boolean {
  const { folder, direction, isNew, isSeen, receivedAt, mail } = message;
  if (folder !== "archive" || direction !== "inbound" || !isNew || isSeen) return false;
  if (receivedAt < timeAfter(tx.now, -NEW_FOR_MS)) return false;
  if (contactId) return true;
  const answered = tx.get(
    `SELECT 1 FROM email_messages WHERE direction = 'outbound' AND header_id IN (SELECT value FROM json_each(?))`,
    JSON.stringify([mail.inReplyTo, ...mail.references]),
  );
  return answered !== undefined;
}

export function storeHtml(tx: Tx, id: string, html: string): void {
  tx.run("INSERT OR REPLACE INTO email_html VALUES (?, ?)", id, packHtml(html));
}

export function addAttachment(
  tx: Tx,
  message_id: string,
  attachment: ReceivedAttachment,
  file: string | null = null,
): void {
  const { filename, contentType, size, cid, disposition, part } = attachment;
  insert(tx, "email_attachments", {
    message_id,
    filename,
    content_type: contentType,
    size_bytes: size,
    cid,
    disposition,
    part,
    file,
    download_status: size > MAX_ATTACHMENT_BYTES ? "too_large" : null,
  });
}
