/** Parses a raw message: headers, text and attachments. Everything that strangers send comes through here. */
import { createHash } from "node:crypto";
import type { Address, Email } from "postal-mime";
import type { EmailAddress } from "../../domain/api/email.ts";
import { toOneLine } from "../../domain/email-text.ts";
import { htmlToText } from "./html.ts";

export interface ReceivedMail {
  /**
   * The Message-ID. If there is none, an id that is computed from the headers, so that the same message is recognised.
   */
  headerId: string;
  /** The id that it was sent with, if the provider has replaced it. */
  formerId?: string | null;
  inReplyTo: string | null;
  /** The ids of the messages that it follows, oldest first. */
  references: string[];
  from: EmailAddress | null;
  to: EmailAddress[];
  cc: EmailAddress[];
  bcc: EmailAddress[];
  replyTo: EmailAddress[];
  subject: string | null;
  sentAt: string | null;
  /** A program wrote it automatically, such as "I am away until Monday". */
  isAutomatic?: boolean;
  text: string | null;
  html: string | null;
  attachments: ReceivedAttachment[];
}

export interface ReceivedAttachment {
  filename: string;
  contentType: string;
  size: number;
  cid: string | null;
  disposition: "attachment" | "inline";
  part?: string;
  content?: Uint8Array;
}

const MAX_LINE_LENGTH = 2_000;
const MAX_TEXT_LENGTH = 2_000_000;
/** High, because the parser counts short lines as long ones, and reads nothing of a message above the limit. */
const MAX_HEADERS_SIZE = 16 * 1024 * 1024;
const MAX_ADDRESSES = 2_000;
const MAX_REFERENCES = 50;

export async function readMail(raw: Uint8Array): Promise<ReceivedMail> {
  const { default: PostalMime } = await import("postal-mime");
  const mail = await PostalMime.parse(raw, { maxHeadersSize: MAX_HEADERS_SIZE });
  const html = mail.html?.slice(0, MAX_TEXT_LENGTH) || null;
  const text = mail.text?.slice(0, MAX_TEXT_LENGTH) ?? htmlToText(html ?? "");
  const ids = idsOf(mail.references);
  const inReplyTo = idsOf(mail.inReplyTo)[0] ?? null;
  return {
    headerId: idsOf(mail.messageId)[0] ?? computedId(mail),
    formerId: idsOf(headerOf(mail, "x-microsoft-original-message-id"))[0] ?? null,
    inReplyTo,
    references: ids.length > 0 || !inReplyTo ? ids : [inReplyTo],
    from: addresses(mail.from && [mail.from])[0] ?? null,
    to: addresses(mail.to),
    cc: addresses(mail.cc),
    bcc: addresses(mail.bcc),
    replyTo: addresses(mail.replyTo),
    subject: line(mail.subject) || null,
    sentAt: timeOf(mail.date),
    isAutomatic: isAutomatic(mail),
    text: text.trim() ? text : null,
    html,
    attachments: mail.attachments.map(attachmentOf),
  };
}

function attachmentOf(found: Email["attachments"][number]): ReceivedAttachment {
  const { filename, mimeType, contentId, related, disposition } = found;
  const content = new Uint8Array(found.content as ArrayBuffer);
  return {
    filename: line(filename ?? "") || "attachment",
    contentType: mimeType,
    size: content.length,
    cid: contentId?.replace(/^<|>$/g, "") || null,
    disposition: related || (disposition === "inline" && contentId) ? "inline" : "attachment",
    content,
  };
}

function addresses(list: Address[] = []): EmailAddress[] {
  return list
    .flatMap((entry) => entry.group ?? [entry])
    .slice(0, MAX_ADDRESSES)
    .filter((entry) => entry.address)
    .map(({ address, name }) => ({
      email: line(address ?? ""),
      ...(name && { name: line(name) }),
    }));
}

function line(text = ""): string {
  return toOneLine(text).slice(0, MAX_LINE_LENGTH);
}

/** Returns the first id and the latest ones, because replies in long conversations name hundreds. */
function idsOf(header = ""): string[] {
  const ids = (header.match(/<[^<>\s]+>/g) ?? []).map((id) => id.slice(0, 500));
  return ids.length > MAX_REFERENCES ? [ids[0] as string, ...ids.slice(1 - MAX_REFERENCES)] : ids;
}

const headerOf = ({ headers }: Email, name: string) =>
  headers.find(({ key }) => key === name)?.value;

/**
 * Returns whether a form on a website has sent the message. Forms also say that they are programs, but the text is from
 * the person in Reply-To.
 */
const isFromForm = ({ from, replyTo }: Email): boolean => {
  const customer = addresses(replyTo)[0]?.email.toLowerCase();
  return customer !== undefined && customer !== from?.address?.toLowerCase();
};

const isAutomatic = (mail: Email): boolean =>
  !(isFromForm(mail) ? /^(no\b|auto-generated|$)/i : /^(no\b|$)/i).test(
    headerOf(mail, "auto-submitted")?.trim() ?? "",
  ) ||
  /^auto_reply/i.test(headerOf(mail, "precedence")?.trim() ?? "") ||
  ["x-autoreply", "x-autorespond"].some((name) => headerOf(mail, name) !== undefined);

function computedId({ headerLines }: Email): string {
  const headers = headerLines
    .map((header) => header.line)
    .filter((text) => !/^content-|^mime-/i.test(text))
    .join("\n");
  return `<${createHash("sha256").update(headers).digest("hex").slice(0, 32)}@halvery.invalid>`;
}

function timeOf(date: string | undefined): string | null {
  const time = Date.parse(date ?? "");
  // Times are compared as texts, which doesn't work with years of five digits.
  return time > 0 && time < Date.parse("9000-01-01") ? new Date(time).toISOString() : null;
}
