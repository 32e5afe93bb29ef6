/** Reads a message as it travels: headers, text and what is attached. Whatever a stranger may send comes through here. */
import { createHash } from "node:crypto";
import type { Address, Email } from "postal-mime";
import type { EmailAddress } from "../../domain/api/email.ts";
import { lineOf } from "../../domain/email-text.ts";
import { htmlToText } from "./html.ts";

export interface ReceivedMail {
  /** The Message-ID, or one made up from the headers, by which the same message is known again. */
  headerId: string;
  /** The one that it was sent with, where its provider has given it another. */
  formerId?: string | null;
  inReplyTo: string | null;
  /** The messages that it follows, the first one first. */
  references: string[];
  from: EmailAddress | null;
  to: EmailAddress[];
  cc: EmailAddress[];
  bcc: EmailAddress[];
  replyTo: EmailAddress[];
  subject: string | null;
  sentAt: string | null;
  /** A program wrote it, such as "I am away until Monday". */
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
  /** Its number within the message on the server. */
  part?: string;
  content?: Uint8Array;
}

const LONGEST_LINE = 2_000;
const LONGEST_TEXT = 2_000_000;
/** The parser counts short lines as long ones, and reads nothing of a message with more. */
const MOST_OF_HEADERS = 16 * 1024 * 1024;
const MOST_ADDRESSES = 2_000;
const MOST_REFERENCES = 50;

export async function readMail(raw: Uint8Array): Promise<ReceivedMail> {
  const { default: PostalMime } = await import("postal-mime");
  const mail = await PostalMime.parse(raw, { maxHeadersSize: MOST_OF_HEADERS });
  const html = mail.html?.slice(0, LONGEST_TEXT) || null;
  const text = mail.text?.slice(0, LONGEST_TEXT) ?? htmlToText(html ?? "");
  const ids = idsOf(mail.references);
  const inReplyTo = idsOf(mail.inReplyTo)[0] ?? null;
  return {
    headerId: idsOf(mail.messageId)[0] ?? madeUpId(mail),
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
    .flatMap((one) => one.group ?? [one])
    .slice(0, MOST_ADDRESSES)
    .filter((one) => one.address)
    .map(({ address, name }) => ({
      email: line(address ?? ""),
      ...(name && { name: line(name) }),
    }));
}

/** Headers are single lines, however they came. */
function line(text = ""): string {
  return lineOf(text).slice(0, LONGEST_LINE);
}

/** The first one and the latest: a reply to a long conversation names hundreds. */
function idsOf(header = ""): string[] {
  const ids = (header.match(/<[^<>\s]+>/g) ?? []).map((id) => id.slice(0, 500));
  return ids.length > MOST_REFERENCES ? [ids[0] as string, ...ids.slice(1 - MOST_REFERENCES)] : ids;
}

const headerOf = ({ headers }: Email, name: string) =>
  headers.find(({ key }) => key === name)?.value;

/** Forms on websites say that they are programs, too. What they carry is the words of whom they name to be answered. */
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

function madeUpId({ headerLines }: Email): string {
  const headers = headerLines
    .map((header) => header.line)
    .filter((text) => !/^content-|^mime-/i.test(text))
    .join("\n");
  return `<${createHash("sha256").update(headers).digest("hex").slice(0, 32)}@halvery.invalid>`;
}

function timeOf(date: string | undefined): string | null {
  const time = Date.parse(date ?? "");
  // Years of five digits don't compare as texts.
  return time > 0 && time < Date.parse("9000-01-01") ? new Date(time).toISOString() : null;
}
