/**
 * Reads the headers and texts of messages from a mail server. Attachments stay there until somebody opens them, so that
 * a mailbox of gigabytes needs only a small part of that here.
 */
import type { FetchMessageObject } from "imapflow";
import type { ImapFlow } from "../core/providers/mail-servers.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import {
  isCut,
  MAX_PART_BYTES,
  type Node,
  partNumber,
  partsOf,
  sizeOf,
  withTexts,
} from "./message-parts.ts";
import type { ReceivedAttachment, ReceivedMail } from "./read-mail.ts";

/** Reads a message outside of this process, because a stranger may have made it hard to read. */
export type MailReader = (raw: Uint8Array) => Promise<ReceivedMail>;

export const mailReader =
  ({ workers }: Service, account: Account): MailReader =>
  (raw) =>
    workers.run(account, "email.read", raw);

export interface FetchedMail {
  uid: number;
  isSeen: boolean;
  receivedAt: string | null;
  mail: ReceivedMail;
}

/** Limits the messages that are in memory together. */
const MAX_PORTION_BYTES = 8 * 1024 * 1024;

interface Message {
  message: FetchMessageObject;
  texts: Node[];
  attachments: ReceivedAttachment[];
}

/**
 * Reads messages of the open folder, except drafts, which some providers keep in normal folders. The result comes in
 * portions, so that a hundred long messages fit into memory.
 */
export async function* fetchMails(
  client: ImapFlow,
  uids: number[],
  read: MailReader,
): AsyncGenerator<FetchedMail[]> {
  if (uids.length === 0) return;
  const query = { uid: true, flags: true, internalDate: true, bodyStructure: true, headers: true };
  const all = await client.fetchAll(uids.join(","), query, { uid: true });
  const found = all.filter(({ flags }) => !flags?.has("\\Draft") && !flags?.has("\\Deleted"));
  const messages = found.map((message) => ({ message, ...partsOf(message.bodyStructure) }));
  for (const portion of portionsOf(messages)) yield await fetchTexts(client, portion, read);
}

function* portionsOf(messages: Message[]): Generator<Message[]> {
  let portion: Message[] = [];
  let size = 0;
  for (const message of messages) {
    const messageSize = message.texts.reduce((sum, node) => sum + sizeOf(node), 0);
    if (size + messageSize > MAX_PORTION_BYTES) {
      yield portion;
      portion = [];
      size = 0;
    }
    portion.push(message);
    size += messageSize;
  }
  yield portion;
}

async function fetchTexts(
  client: ImapFlow,
  messages: Message[],
  read: MailReader,
): Promise<FetchedMail[]> {
  // Messages whose texts have the same part numbers are fetched with one request.
  const bodies = new Map<number, FetchMessageObject["bodyParts"]>();
  const groups = Map.groupBy(messages, ({ texts }) => texts.map(partNumber).join());
  for (const [places, group] of groups) {
    if (!places) continue;
    const bodyParts = places
      .split(",")
      .map((key) => ({ key, start: 0, maxLength: MAX_PART_BYTES }));
    const range = group.map(({ message }) => message.uid).join(",");
    for (const part of await client.fetchAll(range, { uid: true, bodyParts }, { uid: true })) {
      bodies.set(part.uid, part.bodyParts);
    }
  }

  const mails: FetchedMail[] = [];
  for (const { message, texts, attachments } of messages) {
    const { bodyStructure, headers = Buffer.alloc(0) } = message;
    const raw = withTexts(headers, bodyStructure, texts, bodies.get(message.uid));
    const mail = await read(raw).catch(async (error) => {
      if (Object(error).code !== "STOPPED") throw error;
      return { ...(await read(withTexts(headers, undefined, [], undefined))), text: UNREADABLE };
    });
    // Servers give times without milliseconds. The number keeps messages of the same second in their order.
    const time = new Date(message.internalDate ?? Number.NaN).getTime() + (message.uid % 1000);
    mails.push({
      uid: message.uid,
      isSeen: message.flags?.has("\\Seen") ?? false,
      receivedAt: Number.isNaN(time) ? null : new Date(time).toISOString(),
      mail: { ...withNotes(mail, texts), attachments },
    });
  }
  return mails;
}

const UNREADABLE = "This email can't be shown here. It is in your mailbox at your provider.";
const CUT = "This email is too long to be shown. All of it is among its attachments.";

/** Adds a note if a text was cut off. In HTML it comes first, because the text may end within a tag. */
function withNotes(mail: ReceivedMail, texts: Node[]): ReceivedMail {
  const cut = texts.filter(isCut).map(({ type }) => type.toLowerCase());
  if (cut.length === 0) return mail;
  const isPlain = cut.includes("text/plain") || !texts.some(({ type }) => /plain$/i.test(type));
  return {
    ...mail,
    text: isPlain ? `${mail.text ?? ""}\n\n— ${CUT}` : mail.text,
    html: mail.html && `<p>— ${CUT}</p>${mail.html}`,
  };
}
