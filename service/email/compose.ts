/** Creates drafts and outgoing emails. */
import { randomUUID } from "node:crypto";
import type { EmailAddress } from "../../domain/api/email.ts";
import {
  isEmailAddress,
  linkAddresses,
  plainTextToHtml,
  WEB_ADDRESS,
} from "../../domain/email-text.ts";
import { refuseField } from "../core/refusal.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import type { About } from "../core/store/messages.ts";
import type { Db } from "../core/store/sqlite.ts";
import { type Mailbox, senderOf } from "./mailboxes.ts";
import { contactWith, ownAddressIn } from "./partner.ts";
import { storeHtml } from "./store-message.ts";

export interface NewEmail {
  to: EmailAddress[];
  cc?: EmailAddress[];
  bcc?: EmailAddress[];
  subject: string;
  body_text: string;
  body_html?: string | null;
  contact_id?: string | null;
  in_reply_to?: string | null;
  from_email?: string | null;
  from_name?: string | null;
  /** The address for replies, if it isn't the sender's. */
  reply_to?: string | null;
  track_opens?: boolean;
  scheduled_send_at?: string | null;
  bulk_id?: string | null;
  /** The record that an automatic email is about (`sending/recheck.ts`). */
  about?: About;
}

/** Reads a typed list of addresses. Missing and extra commas are allowed. */
export async function readRecipients(field: string, typed = ""): Promise<EmailAddress[]> {
  const { addressParser } = await import("postal-mime");
  // Without a comma, the second of two addresses would be read as the name of the first.
  const separated = typed.replace(/(@[^@\s,;<>"]+>?)\s+(?=[^\s,;<>(])/g, "$1, ");
  const found = addressParser(separated, { flatten: true }).filter(
    ({ address, name }) => address || name,
  );
  return found.map(({ address = "", name }) => {
    if (!isEmailAddress(address))
      throw refuseField(field, `holds no valid address: ${address || name}`);
    return { email: address, ...(name && { name }) };
  });
}

/** Accepts incomplete addresses, because the user may still be typing. */
export function draftRecipients(typed = ""): EmailAddress[] {
  return typed
    .split(",")
    .map((part) => ({ email: part.trim() }))
    .filter(({ email }) => email);
}

/** Stores an email that isn't sent yet. It gets a conversation of its own, so that it can be found and cancelled. */
export function addUnsent(
  tx: Tx,
  mailbox: Mailbox,
  folder: "drafts" | "scheduled",
  written: NewEmail,
  hasAttachments = false,
): string {
  const {
    to,
    cc = [],
    bcc = [],
    body_html,
    from_email,
    from_name,
    reply_to,
    about,
    ...fields
  } = written;
  const sender = senderOf(tx, mailbox, from_email);
  const isDraft = folder === "drafts";
  const signed = isDraft
    ? { text: written.body_text, html: body_html }
    : withSignature(mailbox, written);
  const [recipient] = to;
  const contact_id =
    written.contact_id ??
    contactWith(tx, recipient?.email, { answered: written.in_reply_to, name: recipient?.name });
  const id = insert(tx, "email_messages", {
    ...fields,
    account_id: mailbox.id,
    direction: "outbound",
    folder,
    is_read: 1,
    header_id: isDraft ? null : newHeaderId(sender.address),
    thread_id: randomUUID(),
    from_address: sender.address,
    from_name: from_name || sender.name,
    to_json: JSON.stringify(to),
    cc_json: JSON.stringify(cc),
    bcc_json: JSON.stringify(bcc),
    reply_to_json: JSON.stringify(reply_to ? [{ email: reply_to }] : []),
    about: about && JSON.stringify(about),
    contact_id,
    own_address: ownAddressIn(tx, contact_id, to),
    has_attachments: hasAttachments,
    received_at: tx.now,
    body_text: signed.text,
  });
  storeHtml(tx, id, signed.html ?? "");
  return id;
}

/** Creates a Message-ID. */
export const newHeaderId = (sender: string): string =>
  `<${randomUUID()}@${sender.split("@").at(-1)}>`;

export interface DraftPatch extends Partial<Omit<NewEmail, "from_name">> {
  /** Null means the sender's own name. */
  from_name?: string | null;
}

export function updateDraft(tx: Tx, id: string, mailbox: Mailbox, patch: DraftPatch): void {
  const { to, cc, bcc, body_html, from_email, from_name, subject, body_text } = patch;
  const sender = from_email === undefined ? undefined : senderOf(tx, mailbox, from_email);
  const changes = {
    account_id: mailbox.id,
    subject,
    body_text,
    to_json: to && JSON.stringify(to),
    cc_json: cc && JSON.stringify(cc),
    bcc_json: bcc && JSON.stringify(bcc),
    from_address: sender?.address,
    from_name: from_name === null ? (sender?.name ?? null) : from_name,
    received_at: tx.now,
  };
  const given = Object.entries(changes).filter(([, value]) => value !== undefined);
  update(tx, "email_messages", id, Object.fromEntries(given));
  if (body_html !== undefined) storeHtml(tx, id, body_html ?? "");
}

export function withSignature(
  { signature_html, signature_text }: Mailbox,
  { body_text, body_html }: Pick<NewEmail, "body_text" | "body_html">,
): { text: string; html: string | null } {
  if (!signature_html && !signature_text) {
    // Without HTML, some email programs show no links.
    const isLinked = WEB_ADDRESS.test(body_text);
    return { text: body_text, html: body_html ?? (isLinked ? plainTextToHtml(body_text) : null) };
  }
  const signature = signature_html || plainTextToHtml(signature_text ?? "");
  const html = body_html ?? plainTextToHtml(body_text);
  // If the HTML is a whole document, the signature must be within it.
  const end = /<\/body\s*>/i.exec(html)?.index ?? html.length;
  return {
    text: signature_text ? `${body_text}\n\n${signature_text}` : body_text,
    html: `${html.slice(0, end)}<br>${linkAddresses(withLineBreaks(signature))}${html.slice(end)}`,
  };
}

/** Signatures may be plain text, so keep their line breaks. */
function withLineBreaks(signature: string): string {
  return /<[a-z]/i.test(signature) ? signature : signature.replace(/\r?\n/g, "<br>");
}

/** Returns the ids of the answered message and of all that it follows. */
export function referencesOf(db: Db, accountId: string, inReplyTo: string | null): string[] {
  if (!inReplyTo) return [];
  const parent = db.get<{ reference_ids: string | null }>(
    "SELECT reference_ids FROM email_messages WHERE header_id = ? ORDER BY account_id = ? DESC LIMIT 1",
    inReplyTo,
    accountId,
  );
  return [...(parent?.reference_ids?.split(" ").filter(Boolean) ?? []), inReplyTo];
}
