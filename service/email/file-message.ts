/** Puts messages that came from a mail server among the user's mail: each once, in its conversation, with its contact. */

import type { EmailFolder } from "../../domain/api/email.ts";
import { DAY_MS } from "../../domain/durations.ts";
import { insert, type Tx, update } from "../ground/store/account.ts";
import { tellingOf } from "../ground/store/restored.ts";
import { timeAfter } from "../ground/store/times.ts";
import { logOnContact, tell } from "./contact-log.ts";
import { packHtml } from "./html.ts";
import { contactWith, findAnswers } from "./partner.ts";
import { sortAttachments } from "./pictures.ts";
import { foundAt, type Place, putAt } from "./places.ts";
import type { ReceivedAttachment, ReceivedMail } from "./read-mail.ts";
import { threadOf, writerOf } from "./threads.ts";

export interface Found {
  account_id: string;
  direction: "inbound" | "outbound";
  /** The user wrote it. One to themselves is there twice, as sent and as received. */
  isOwn: boolean;
  folder: Extract<EmailFolder, "inbox" | "sent" | "archive">;
  /** Where it lies on the server. */
  place: Place | null;
  isSeen: boolean;
  receivedAt: string;
  /** It has just arrived, and wasn't there all along: the user is told, and workflows start. */
  isNew: boolean;
  mail: ReceivedMail;
}

export const LARGEST_ATTACHMENT = 25 * 1024 * 1024;

/** Answers the id of a message that wasn't known yet. `files` names the stored contents of its attachments. */
export function fileMessage(tx: Tx, found: Found, files: (string | null)[] = []): string | null {
  const { mail, account_id, direction, place, isSeen } = found;
  // Some programs call all that they send the same. What others wrote may have been put into the folder of sent mail.
  const headerIds = [mail.headerId, ...(direction === "outbound" ? [mail.formerId] : [])];
  const known = tx.get<{ id: string; header_id: string }>(
    `SELECT id, header_id FROM email_messages
     WHERE header_id IN (SELECT value FROM json_each(?1)) AND account_id = ?2 AND (direction = 'outbound' OR sent_at IS ?3)
       AND (direction = ?4 OR (NOT ?5 AND from_address IS ?6))
     ORDER BY direction = ?4 DESC`,
    JSON.stringify(headerIds),
    account_id,
    mail.sentAt,
    direction,
    found.isOwn,
    mail.from?.email,
  );
  const thread_root = mail.references[0] ?? mail.headerId;
  const isInbound = direction === "inbound";
  const partners = isInbound ? [writerOf(mail)].flatMap((one) => one ?? []) : mail.to;
  const { headerId: header_id, references } = mail;
  const people = [...mail.to, ...mail.cc];
  const thread = { account_id, header_id, references, partners, people };
  if (known) {
    // Whoever answers it names the one that it has by now.
    if (known.header_id !== mail.headerId) {
      update(tx, "email_messages", known.id, { header_id: mail.headerId, thread_root });
      threadOf(tx, thread);
    }
    if (place) foundAt(tx, known.id, place, isSeen);
    return null;
  }

  const answered = mail.inReplyTo ?? mail.references.at(-1);
  const sender = isInbound ? mail.from : mail.to[0];
  const contact_id =
    contactWith(tx, sender?.email, answered) ?? contactWith(tx, partners[0]?.email);
  const thread_id = threadOf(tx, thread);
  const attachments = sortAttachments(mail);
  const id = insert(tx, "email_messages", {
    account_id,
    direction,
    folder: isSortedAway(tx, found, contact_id) ? "inbox" : found.folder,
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
    has_attachments: attachments.some((one) => one.disposition === "attachment"),
    sent_at: mail.sentAt,
    received_at: found.receivedAt,
    arrived_at: found.isNew ? tx.now : null,
    body_text: mail.text,
  });
  if (place) putAt(tx, id, place);
  storeHtml(tx, id, mail.html ?? "");
  for (const [place, one] of attachments.entries()) addAttachment(tx, id, one, files[place]);
  if (contact_id) {
    logOnContact(tx, id);
    findAnswers(tx, thread_id, found.receivedAt);
  }
  // Also what the user has sent with another program.
  if (found.isNew) {
    const event = direction === "inbound" ? "email.received" : "email.sent";
    tell(tellingOf(tx, found.receivedAt), id, event);
  }
  return id;
}

/** Somebody may have been away. What is older was moved there with a whole folder. */
const JUST_ARRIVED = 30 * DAY_MS;

/**
 * A rule of the provider has put it into a folder that nobody may look into, and a customer waits. Newsletters are better
 * off there.
 */
function isSortedAway(tx: Tx, found: Found, contactId: string | null): boolean {
  const { folder, direction, isNew, isSeen, receivedAt, mail } = found;
  if (folder !== "archive" || direction !== "inbound" || !isNew || isSeen) return false;
  if (receivedAt < timeAfter(tx.now, -JUST_ARRIVED)) return false;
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
    download_status: size > LARGEST_ATTACHMENT ? "too_large" : null,
  });
}
