/** The parts of a message as a mail server names them: which are its texts, and which are files to be asked for later. */
import { isAscii, isUtf8 } from "node:buffer";
import { randomBytes } from "node:crypto";
import type { FetchMessageObject, MessageStructureObject } from "imapflow";
import { lineOf } from "../../domain/email-text.ts";
import type { ReceivedAttachment } from "./read-mail.ts";

export type Node = MessageStructureObject;

const MEGABYTE = 1024 * 1024;
export const LONGEST_PART = MEGABYTE;
const MOST_TEXTS = 20;
/** Of one message: strangers send what they like. */
const LONGEST_TEXTS = 2 * MEGABYTE;
const LONGEST_HEADERS = MEGABYTE / 4;
const MOST_ATTACHMENTS = 200;

export const sizeOf = ({ size = 0 }: Node) => Math.min(size, LONGEST_PART);

/** A message without parts has its text in the first one. */
export const placeOf = (node: Node) => node.part ?? "1";

export const isCut = ({ size = 0 }: Node) => size > LONGEST_PART;

export function partsOf(root: Node | undefined): {
  texts: Node[];
  attachments: ReceivedAttachment[];
} {
  const leaves = (root ? [...leavesOf(root)] : []).filter(({ type }) => !OTHER_FORMS.test(type));
  const readable = leaves.filter(
    (node) =>
      /^text\/(plain|html)$/i.test(node.type) && node.disposition?.toLowerCase() !== "attachment",
  );
  // One with a name is a file beside the letter, unless it is all that there is to read, at most once of each type.
  const unnamed = readable.filter((node) => !nameOf(node));
  const types = new Set(readable.map(({ type }) => type.toLowerCase()));
  const letter = unnamed.length > 0 || types.size < readable.length ? unnamed : readable;
  let room = LONGEST_TEXTS;
  const fits = (node: Node) => {
    room -= sizeOf(node);
    return room >= 0;
  };
  const texts = letter.slice(0, MOST_TEXTS).filter(fits);
  return {
    texts,
    attachments: leaves
      // What is too long to be shown can be opened, and so can what has a name.
      .filter((node) => !texts.includes(node) || isCut(node) || nameOf(node))
      .slice(0, MOST_ATTACHMENTS)
      .map(attachmentOf),
  };
}

/** The same letter for programs that do more or less than read it. */
const OTHER_FORMS = /^text\/(x-amp-html|watch-html)$/i;

/** A message within a message is one thing to open. */
function* leavesOf(node: Node): Generator<Node> {
  if (isLeaf(node)) yield node;
  else for (const child of node.childNodes ?? []) yield* leavesOf(child);
}

const isLeaf = ({ childNodes, type }: Node) => !childNodes || /^message\//i.test(type);

const nameOf = ({ dispositionParameters, parameters }: Node) =>
  dispositionParameters?.filename ?? parameters?.name;

const UNNAMED: Record<string, string | undefined> = {
  "text/calendar": "invitation.ics",
  "text/html": "message.html",
  "text/plain": "message.txt",
};

function attachmentOf(node: Node): ReceivedAttachment {
  const { type, id, size = 0, encoding, envelope, disposition } = node;
  const cid = id?.replace(/^<|>$/g, "") || null;
  const isInline = cid !== null && /^image\//i.test(type) && disposition !== "attachment";
  const unnamed = UNNAMED[type.toLowerCase()] ?? "attachment";
  const name = nameOf(node) ?? (envelope ? `${envelope.subject || "message"}.eml` : unnamed);
  return {
    filename: lineOf(name).slice(0, 500) || "attachment",
    contentType: type.toLowerCase(),
    // Three bytes travel as four letters.
    size: encoding?.toLowerCase() === "base64" ? Math.floor((size * 3) / 4) : size,
    cid,
    disposition: isInline ? "inline" : "attachment",
    part: placeOf(node),
  };
}

type Contents = FetchMessageObject["bodyParts"];

/** The message as if it had nothing but its texts. */
export function withTexts(
  headers: Buffer,
  root: Node | undefined,
  texts: Node[],
  contents: Contents,
): Buffer {
  const own = headers
    .toString("latin1", 0, LONGEST_HEADERS)
    // Lines end with a feed only: a million returns would be as many beginnings.
    .replace(/(?<![^\n])(content-|mime-)[^\n]*\n([ \t][^\n]*\n)*/gi, "")
    .trimEnd();
  const body = root ? piecesOf(root, texts, contents) : [];
  return Buffer.concat([Buffer.from(`${own}\r\nMIME-Version: 1.0\r\n`, "latin1"), ...body]);
}

/** With what they are to one another: of alternatives one is read, and all of what follows one another. */
function piecesOf(node: Node, texts: Node[], contents: Contents): Buffer[] {
  if (isLeaf(node)) {
    const content = contents?.get(placeOf(node)) ?? Buffer.alloc(0);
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
  const isWhole = content.length < LONGEST_PART;
  const charset = charsetOf(parameters.charset, bytes, { isWhole, isPage: /html$/i.test(type) });
  const kept = Object.entries({ ...parameters, charset })
    .filter(([name]) => ["charset", "format", "delsp"].includes(name))
    .map(([name, value]) => `; ${name}="${word(value)}"`);
  return Buffer.from(
    `Content-Type: ${word(type)}${kept.join("")}\r\nContent-Transfer-Encoding: ${word(encoding)}\r\n\r\n`,
  );
}

/**
 * Servers call a text without one ASCII, and programs that name none mostly write UTF-8, unless the page says otherwise. So
 * do some that name Latin-1, where hardly anybody means "Ã¶".
 */
function charsetOf(
  named = "ascii",
  bytes: Buffer,
  { isWhole, isPage }: { isWhole: boolean; isPage: boolean },
): string {
  if (!/^((us-)?ascii|iso-8859-1|windows-1252)$/i.test(named)) return named;
  const ofPage = isPage && /ascii$/i.test(named) ? charsetOfPage(bytes) : undefined;
  // Of a long text, the last letter may be cut off.
  const ends = isWhole ? [0] : [0, 1, 2, 3];
  const isWritten = ends.some((cut) => isUtf8(bytes.subarray(0, bytes.length - cut)));
  // Japanese ones write their letters in ASCII.
  if (isWritten && !(ofPage && isAscii(bytes))) return "utf-8";
  return ofPage ?? "windows-1252";
}

const BEGINNING = 4_096;

/** Whoever could read that it is UTF-16 didn't write so. */
function charsetOfPage(bytes: Buffer): string | undefined {
  const head = bytes.toString("latin1", 0, BEGINNING);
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
  const letter = (_: string, code: string) => String.fromCharCode(Number.parseInt(code, 16));
  return Buffer.from(
    text()
      .replace(/=\r?\n/g, "")
      .replace(/=([\da-f]{2})/gi, letter),
    "latin1",
  );
}
