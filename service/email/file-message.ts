/** Puts messages that came from a mail server among the user's mail: each once, in its conversation, with its contact. */
import type { EmailFolder } from "../../domain/api/email.ts";
import { insert, type Tx } from "../store/account.ts";
import { logOnContact, tell } from "./contact-log.ts";
import { packHtml } from "./html.ts";
import { contactWith } from "./partner.ts";
import type { ReceivedAttachment, ReceivedMail } from "./read-mail.ts";
import { threadOf } from "./threads.ts";

export interface Found {
  account_id: string;
  direction: "inbound" | "outbound";
  folder: Extract<EmailFolder, "inbox" | "sent" | "archive">;
  /** Where it lies on the server. */
  path: string | null;
  uid: number | null;
  isSeen: boolean;
  receivedAt: string;
  /** It has just arrived, and wasn't there all along: the user is told, and workflows start. */
  isNew: boolean;
  mail: ReceivedMail;
}

export const LARGEST_ATTACHMENT = 25 * 1024 * 1024;

interface Known {
  id: string;
  folder: EmailFolder;
  server_path: string | null;
}

/** Answers the id of a message that wasn't known yet. `files` names the stored contents of its attachments. */
export function fileMessage(tx: Tx, found: Found, files: (string | null)[] = []): string | null {
  const { mail, account_id, direction, isSeen } = found;
  // Some programs call all that they send the same.
  const known = tx.get<Known>(
    `SELECT id, folder, server_path FROM email_messages
     WHERE header_id = ? AND account_id = ? AND direction = ? AND (direction = 'outbound' OR sent_at IS ?)`,
    mail.headerId,
    account_id,
    direction,
    mail.sentAt,
  );
  if (known) {
    moveTo(tx, known, found);
    return null;
  }

  const partner = direction === "inbound" ? mail.from : mail.to[0];
  const contact_id = contactWith(tx, partner?.email);
  const shown = mail.attachments.filter((one) => one.disposition === "attachment");
  const id = insert(tx, "email_messages", {
    account_id,
    direction,
    folder: found.folder,
    is_read: isSeen || direction === "outbound",
    header_id: mail.headerId,
    thread_id: threadOf(tx, { account_id, header_id: mail.headerId, references: mail.references }),
    thread_root: mail.references[0] ?? mail.headerId,
    in_reply_to: mail.inReplyTo,
    reference_ids: mail.references.join(" "),
    server_path: found.path,
    server_uid: found.uid,
    from_address: mail.from?.email,
    from_name: mail.from?.name,
    to_json: JSON.stringify(mail.to),
    cc_json: JSON.stringify(mail.cc),
    bcc_json: JSON.stringify(mail.bcc),
    reply_to_json: JSON.stringify(mail.replyTo),
    subject: mail.subject,
    contact_id,
    has_attachments: shown.length > 0,
    sent_at: mail.sentAt,
    received_at: found.receivedAt,
    arrived_at: found.isNew ? tx.now : null,
    body_text: mail.text,
  });
  storeHtml(tx, id, mail.html ?? "");
  for (const [place, one] of mail.attachments.entries()) addAttachment(tx, id, one, files[place]);
  if (contact_id) logOnContact(tx, id);
  if (found.isNew && direction === "inbound") tell(tx, id, "email.received");
  return id;
}

/**
 * The server may hold a message in several folders: the inbox counts before the others. Where the user has put it here
 * stays, unless it has come back into the inbox of the server.
 */
function moveTo(tx: Tx, known: Known, { path, uid, folder }: Found): void {
  const isElsewhere = known.server_path !== null && known.server_path !== path;
  if (isElsewhere && folder !== "inbox") return;
  const isBack = folder === "inbox" && known.server_path !== path;
  tx.run(
    "UPDATE email_messages SET server_path = ?, server_uid = ?, folder = ? WHERE id = ?",
    path,
    uid,
    isBack ? folder : known.folder,
    known.id,
  );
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
