/**
 * Sorts the parts of a message on a mail server into texts and attachments, and rebuilds the message from its texts.
 */
import { isAscii, isUtf8 } from "node:buffer";
import { randomBytes } from "node:crypto";
import type { FetchMessageObject, MessageStructureObject } from "imapflow";
import { toOneLine } from "../../domain/email-text.ts";
import type { ReceivedAttachment } from "./read-mail.ts";

export type Node = MessageStructureObject;

const MEGABYTE = 1024 * 1024;
export const MAX_PART_BYTES = MEGABYTE;
const MAX_TEXTS = 20;
/** Limits for one message, because strangers can send anything. */
const MAX_TEXT_BYTES = 2 * MEGABYTE;
const MAX_HEADER_BYTES = MEGABYTE / 4;
const MAX_ATTACHMENTS = 200;

export const sizeOf = ({ size = 0 }: Node) => Math.min(size, MAX_PART_BYTES);

/** If a message isn't divided into parts, its text has the number 1. */
export const partNumber = (node: Node) => node.part ?? "1";

export const isCut = ({ size = 0 }: Node) => size > MAX_PART_BYTES;

export function partsOf(root: Node | undefined): {
  texts: Node[];
  attachments: ReceivedAttachment[];
} {
  const leaves = (root ? [...leavesOf(root)] : []).filter(
    ({ type }) => !SPECIAL_FORMATS.test(type),
  );
  const readable = leaves.filter(
    (node) =>
      /^text\/(plain|html)$/i.test(node.type) && node.disposition?.toLowerCase() !== "attachment",
  );
  // A text part with a name is an attachment, unless there is no other text, and at most one of each type.
  const unnamed = readable.filter((node) => !nameOf(node));
  const types = new Set(readable.map(({ type }) => type.toLowerCase()));
  const bodyParts = unnamed.length > 0 || types.size < readable.length ? unnamed : readable;
  let remaining = MAX_TEXT_BYTES;
  const fits = (node: Node) => {
    remaining -= sizeOf(node);
    return remaining >= 0;
  };
  const texts = bodyParts.slice(0, MAX_TEXTS).filter(fits);
  return {
    texts,
    attachments: leaves
      // Texts that are cut off or have a name can also be opened as attachments.
      .filter((node) => !texts.includes(node) || isCut(node) || nameOf(node))
      .slice(0, MAX_ATTACHMENTS)
      .map(attachmentOf),
  };
}

/** These parts have the same text again, for programs with special formats. */
const SPECIAL_FORMATS = /^text\/(x-amp-html|watch-html)$/i;

/** An attached message is one attachment, whatever its parts are. */
function* leavesOf(node: Node): Generator<Node> {
  if (isLeaf(node)) yield node;
  else for (const child of node.childNodes ?? []) yield* leavesOf(child);
}

const isLeaf = ({ childNodes, type }: Node) => !childNodes || /^message\//i.test(type);

const nameOf = ({ dispositionParameters, parameters }: Node) =>
  dispositionParameters?.filename ?? parameters?.name;

const DEFAULT_NAMES: Record<string, string | undefined> = {
  "text/calendar": "invitation.ics",
  "text/html": "message.html",
  "text/plain": "message.txt",
};

function attachmentOf(node: Node): ReceivedAttachment {
  const { type, id, size = 0, encoding, envelope, disposition } = node;
  const cid = id?.replace(/^<|>$/g, "") || null;
  const isInline = cid !== null && /^image\//i.test(type) && disposition !== "attachment";
  const unnamed = DEFAULT_NAMES[type.toLowerCase()] ?? "attachment";
  const name = nameOf(node) ?? (envelope ? `${envelope.subject || "message"}.eml` : unnamed);
  return {
    filename: toOneLine(name).slice(0, 500) || "attachment",
    contentType: type.toLowerCase(),
    // Base64 has four characters for three bytes.
    size: encoding?.toLowerCase() === "base64" ? Math.floor((size * 3) / 4) : size,
    cid,
    disposition: isInline ? "inline" : "attachment",
    part: partNumber(node),
  };
}

type Contents = FetchMessageObject["bodyParts"];

export function withTexts(
  headers: Buffer,
  root: Node | undefined,
  texts: Node[],
  contents: Contents,
): Buffer {
  const ownHeaders = headers
    .toString("latin1", 0, MAX_HEADER_BYTES)
    // Only a line feed ends a line here. If a carriage return did, a million of them would take very long.
    .replace(/(?<![^\n])(content-|mime-)[^\n]*\n([ \t][^\n]*\n)*/gi, "")
    .trimEnd();
  const body = root ? piecesOf(root, texts, contents) : [];
  return Buffer.concat([Buffer.from(`${ownHeaders}\r\nMIME-Version: 1.0\r\n`, "latin1"), ...body]);
}

/** Keeps the structure of the parts, because it decides whether texts are alternatives or follow each other. */
function piecesOf(node: Node, texts: Node[], contents: Contents): Buffer[] {
  if (isLeaf(node)) {
    const content = contents?.get(partNumber(node)) ?? Buffer.alloc(0);
    return texts.includes(node) ? [headersOf(node, content), content] : [];
  }
  const children = (node.childNodes ?? []).map((child) => piecesOf(child, texts, contents));
  const boundary = randomBytes(18).toString("hex");
  const inner = children
    .filter((child) => child.length > 0)
    .flatMap((child) => [Buffer.from(`\r\n--${boundary}\r\n`), ...child]);
  if (inner.length === 0) return [];
  const type = `Content-Type: ${word(node.type)}; boundary="${boundary}"\r\n`;
  return [Buffer.from(type), ...inner, Buffer.from(`\r\n--${boundary}--\r\n`)];
}

const word = (text: string) => text.replace(/[^\w.:/+-]/g, "");

function headersOf({ type, parameters = {}, encoding = "7bit" }: Node, content: Buffer): Buffer {
  const bytes = decoded(content, encoding.toLowerCase());
  const isWhole = content.length < MAX_PART_BYTES;
  const charset = charsetOf(parameters.charset, bytes, { isWhole, isPage: /html$/i.test(type) });
  const kept = Object.entries({ ...parameters, charset })
    .filter(([name]) => ["charset", "format", "delsp"].includes(name))
    .map(([name, value]) => `; ${name}="${word(value)}"`);
  return Buffer.from(
    `Content-Type: ${word(type)}${kept.join("")}\r\nContent-Transfer-Encoding: ${word(encoding)}\r\n\r\n`,
  );
}

/**
 * Returns the charset of a text. Servers report ASCII if none is given, but most of these texts are UTF-8, unless the
 * HTML names another charset. Some programs say Latin-1 for UTF-8 texts, so text that is valid UTF-8 counts as UTF-8.
 */
function charsetOf(
  named = "ascii",
  bytes: Buffer,
  { isWhole, isPage }: { isWhole: boolean; isPage: boolean },
): string {
  if (!/^((us-)?ascii|iso-8859-1|windows-1252)$/i.test(named)) return named;
  const htmlCharset = isPage && /ascii$/i.test(named) ? charsetOfPage(bytes) : undefined;
  // If the text was cut off, its last character may be incomplete.
  const ends = isWhole ? [0] : [0, 1, 2, 3];
  const isValidUtf8 = ends.some((cut) => isUtf8(bytes.subarray(0, bytes.length - cut)));
  // Some Japanese charsets consist of ASCII bytes only.
  if (isValidUtf8 && !(htmlCharset && isAscii(bytes))) return "utf-8";
  return htmlCharset ?? "windows-1252";
}

const HEAD_BYTES = 4_096;

/** If the text says UTF-16 in readable ASCII, that can't be true. */
function charsetOfPage(bytes: Buffer): string | undefined {
  const head = bytes.toString("latin1", 0, HEAD_BYTES);
  const named = /<meta[^>]*charset\s*=\s*["']?([\w:.-]+)/i.exec(head)?.[1];
  try {
    return named && !/^utf-?16/i.test(named) ? new TextDecoder(named).encoding : undefined;
  } catch {
    return undefined;
  }
}

function decoded(content: Buffer, encoding: string): Buffer {
  const text = () => content.toString("latin1");
  if (encoding === "base64") return Buffer.from(text(), "base64");
  if (encoding !== "quoted-printable") return content;
  const toCharacter = (_: string, code: string) => String.fromCharCode(Number.parseInt(code, 16));
  return Buffer.from(
    text()
      .replace(/=\r?\n/g, "")
      .replace(/=([\da-f]{2})/gi, toCharacter),
    "latin1",
  );
}
