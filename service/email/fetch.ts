/**
 * Reads messages off a mail server: their headers and texts. What is attached stays there until somebody asks for it, so
 * a mailbox of gigabytes takes a fraction of that.
 */
import { randomBytes } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import type { FetchMessageObject, MessageStructureObject } from "imapflow";
import type { ImapFlow } from "../providers/mail-servers.ts";
import { type ReceivedAttachment, type ReceivedMail, readMail } from "./read-mail.ts";

export interface FetchedMail {
  uid: number;
  isSeen: boolean;
  /** When the server got it. */
  receivedAt: string | null;
  mail: ReceivedMail;
}

type Node = MessageStructureObject;

const MEGABYTE = 1024 * 1024;
const LONGEST_PART = MEGABYTE;
const MOST_TEXTS = 20;
/** Of one message: strangers send what they like. */
const LONGEST_TEXTS = 2 * MEGABYTE;
const LONGEST_HEADERS = MEGABYTE / 4;
/** Of all messages that are held in memory at a time. */
const LONGEST_PORTION = 8 * MEGABYTE;
const MOST_ATTACHMENTS = 200;

interface Message {
  message: FetchMessageObject;
  texts: Node[];
  attachments: ReceivedAttachment[];
}

/**
 * Of the open folder, without drafts, which some providers keep among the rest. Some may be gone already. They come in
 * portions, so that a hundred long ones fit into memory.
 */
export async function* fetchMails(client: ImapFlow, uids: number[]): AsyncGenerator<FetchedMail[]> {
  if (uids.length === 0) return;
  const wanted = { uid: true, flags: true, internalDate: true, bodyStructure: true, headers: true };
  const all = await client.fetchAll(uids.join(","), wanted, { uid: true });
  const found = all.filter(({ flags }) => !flags?.has("\\Draft") && !flags?.has("\\Deleted"));
  const messages = found.map((message) => ({ message, ...partsOf(message.bodyStructure) }));
  for (const portion of portionsOf(messages)) yield await fetchTexts(client, portion);
}

function* portionsOf(messages: Message[]): Generator<Message[]> {
  let portion: Message[] = [];
  let size = 0;
  for (const one of messages) {
    const own = one.texts.reduce((sum, node) => sum + sizeOf(node), 0);
    if (size + own > LONGEST_PORTION) {
      yield portion;
      portion = [];
      size = 0;
    }
    portion.push(one);
    size += own;
  }
  yield portion;
}

async function fetchTexts(client: ImapFlow, messages: Message[]): Promise<FetchedMail[]> {
  // One request for all that have their texts in the same places.
  const bodies = new Map<number, FetchMessageObject["bodyParts"]>();
  const groups = Map.groupBy(messages, ({ texts }) => texts.map(placeOf).join());
  for (const [places, group] of groups) {
    if (!places) continue;
    const bodyParts = places.split(",").map((key) => ({ key, start: 0, maxLength: LONGEST_PART }));
    const range = group.map(({ message }) => message.uid).join(",");
    for (const part of await client.fetchAll(range, { uid: true, bodyParts }, { uid: true })) {
      bodies.set(part.uid, part.bodyParts);
    }
  }

  const mails: FetchedMail[] = [];
  for (const { message, texts, attachments } of messages) {
    // Others are served in between.
    await setImmediate();
    const raw = withTexts(message.headers ?? Buffer.alloc(0), texts, bodies.get(message.uid));
    // Servers tell the second. Those of the same one keep their order.
    const time = new Date(message.internalDate ?? Number.NaN).getTime() + (message.uid % 1000);
    mails.push({
      uid: message.uid,
      isSeen: message.flags?.has("\\Seen") ?? false,
      receivedAt: Number.isNaN(time) ? null : new Date(time).toISOString(),
      mail: { ...(await readMail(raw)), attachments },
    });
  }
  return mails;
}

const sizeOf = ({ size = 0 }: Node) => Math.min(size, LONGEST_PART);

/** A message without parts has its text in the first one. */
const placeOf = (node: Node) => node.part ?? "1";

function partsOf(root: Node | undefined): { texts: Node[]; attachments: ReceivedAttachment[] } {
  const leaves = root ? [...leavesOf(root)] : [];
  const isText = (node: Node) =>
    /^text\/(plain|html)$/i.test(node.type) &&
    node.disposition?.toLowerCase() !== "attachment" &&
    !nameOf(node);
  let room = LONGEST_TEXTS;
  const fits = (node: Node) => {
    room -= sizeOf(node);
    return room >= 0;
  };
  const texts = leaves.filter(isText).slice(0, MOST_TEXTS).filter(fits);
  return {
    texts,
    attachments: leaves
      .filter((node) => !texts.includes(node))
      .slice(0, MOST_ATTACHMENTS)
      .map(attachmentOf),
  };
}

/** A message within a message is one thing to open. */
function* leavesOf(node: Node): Generator<Node> {
  if (!node.childNodes || /^message\//i.test(node.type)) yield node;
  else for (const child of node.childNodes) yield* leavesOf(child);
}

const nameOf = ({ dispositionParameters, parameters }: Node) =>
  dispositionParameters?.filename ?? parameters?.name;

function attachmentOf(node: Node): ReceivedAttachment {
  const { type, id, size = 0, encoding, envelope, disposition } = node;
  const cid = id?.replace(/^<|>$/g, "") || null;
  const isInline = cid !== null && /^image\//i.test(type) && disposition !== "attachment";
  const unnamed = type.toLowerCase() === "text/calendar" ? "invitation.ics" : "attachment";
  const name = nameOf(node) ?? (envelope ? `${envelope.subject || "message"}.eml` : unnamed);
  return {
    filename: name.replace(/\s+/g, " ").trim().slice(0, 500) || "attachment",
    contentType: type.toLowerCase(),
    // Three bytes travel as four letters.
    size: encoding?.toLowerCase() === "base64" ? Math.floor((size * 3) / 4) : size,
    cid,
    disposition: isInline ? "inline" : "attachment",
    part: placeOf(node),
  };
}

/** The message as if it had nothing but its texts. */
function withTexts(headers: Buffer, texts: Node[], parts: FetchMessageObject["bodyParts"]): Buffer {
  const boundary = randomBytes(18).toString("hex");
  const own = headers
    .toString("latin1", 0, LONGEST_HEADERS)
    .replace(/^(content-|mime-)[^\n]*\n([ \t][^\n]*\n)*/gim, "")
    .replace(/(\r?\n)*$/, "\r\n");
  const pieces = texts.flatMap((node) => [
    Buffer.from(`\r\n--${boundary}\r\n${headersOf(node)}\r\n\r\n`),
    parts?.get(placeOf(node)) ?? Buffer.alloc(0),
  ]);
  return Buffer.concat([
    Buffer.from(own, "latin1"),
    Buffer.from(
      `MIME-Version: 1.0\r\nContent-Type: multipart/alternative; boundary="${boundary}"\r\n`,
    ),
    ...pieces,
    Buffer.from(`\r\n--${boundary}--\r\n`),
  ]);
}

function headersOf({ type, parameters = {}, encoding = "7bit" }: Node): string {
  const word = (text: string) => text.replace(/[^\w.:/+-]/g, "");
  const kept = ["charset", "format", "delsp"].flatMap((name) =>
    parameters[name] ? [`; ${name}="${word(parameters[name])}"`] : [],
  );
  return `Content-Type: ${word(type)}${kept.join("")}\r\nContent-Transfer-Encoding: ${word(encoding)}`;
}
