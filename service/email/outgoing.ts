/** Builds a stored message for sending, and for the copy in the server's folder of sent emails. */
import type { SendMailOptions } from "nodemailer";
import type { EmailAddress } from "../../domain/api/email.ts";
import { businessOf } from "../billing/settings.ts";
import { pathOf } from "../core/files/store.ts";
import { loadMailer } from "../core/mail/smtp.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { referencesOf } from "./compose.ts";
import { unpackHtml } from "./html.ts";
import { withTracking } from "./tracking.ts";

export interface OutgoingEmail {
  id: string;
  account_id: string;
  folder: string;
  header_id: string;
  in_reply_to: string | null;
  from_address: string;
  from_name: string | null;
  to_json: string;
  cc_json: string;
  bcc_json: string;
  reply_to_json: string;
  subject: string;
  body_text: string;
  contact_id: string | null;
  bulk_id: string | null;
  scheduled_send_at: string | null;
  sent_at: string | null;
  track_opens: 0 | 1;
  about: string | null;
  /** The contact's address when the message was scheduled, if it goes there. */
  own_address: string | null;
  /** The server that sends it: the service's own, at once or if the user's fails. Null means the mailbox. */
  via: "service" | "resend" | "mailbox, then service" | "resend, then service" | null;
}

export const isFromMailbox = ({ via }: Pick<OutgoingEmail, "via">): boolean =>
  via === null || via.startsWith("mailbox");

export function outgoingById(db: Db, id: string): OutgoingEmail | undefined {
  return db.get<OutgoingEmail>(
    `SELECT id, account_id, folder, header_id, in_reply_to, from_address, from_name, to_json, cc_json, bcc_json,
       reply_to_json, subject, body_text, contact_id, bulk_id, scheduled_send_at, sent_at, track_opens, about, own_address, via
     FROM email_messages WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
}

export function htmlOf(db: Db, id: string): string | null {
  const row = db.get<{ packed: Uint8Array }>(
    "SELECT packed FROM email_html WHERE message_id = ?",
    id,
  );
  return row ? unpackHtml(row.packed) || null : null;
}

export function mailOf(
  service: Service,
  account: Account,
  message: OutgoingEmail,
): SendMailOptions {
  const references = referencesOf(account, message.account_id, message.in_reply_to);
  const html = htmlOf(account, message.id);
  const files = account.all<{ filename: string; content_type: string; file: string }>(
    `SELECT filename, content_type, file FROM email_attachments
     WHERE message_id = ? AND file IS NOT NULL AND deleted_at IS NULL ORDER BY created_at, rowid`,
    message.id,
  );
  return {
    messageId: message.header_id,
    date: new Date(message.sent_at ?? account.now()),
    from: { address: message.from_address, name: message.from_name || businessOf(account).name },
    to: toAddresses(message.to_json),
    cc: toAddresses(message.cc_json),
    bcc: toAddresses(message.bcc_json),
    replyTo: toAddresses(message.reply_to_json),
    subject: message.subject,
    text: message.body_text,
    ...(html && {
      html: message.track_opens ? withTracking(service, account.id, message.id, html) : html,
    }),
    ...(references.length > 0 && { inReplyTo: message.in_reply_to as string, references }),
    attachments: files.map(({ filename, content_type, file }) => ({
      filename,
      contentType: content_type,
      path: pathOf(account, file),
    })),
    // No text may make the program read an address.
    disableUrlAccess: true,
  };
}

function toAddresses(json: string) {
  return (JSON.parse(json) as EmailAddress[]).map(({ email, name = "" }) => ({
    address: email,
    name,
  }));
}

/** Keeps the Bcc recipients. */
export async function rawOf(message: SendMailOptions): Promise<Buffer> {
  const { createTransport } = await loadMailer();
  const options = { streamTransport: true, buffer: true, newline: "windows" } as const;
  return (await createTransport(options).sendMail(message)).message as Buffer;
}
