/**
 * Reads messages off a mail server: their headers and texts. What is attached stays there until somebody asks for it, so
 * a mailbox of gigabytes takes a fraction of that.
 */
import type { FetchMessageObject } from "imapflow";
import type { ImapFlow } from "../ground/providers/mail-servers.ts";
import type { Service } from "../ground/service.ts";
import type { Account } from "../ground/store/account.ts";
import { isCut, LONGEST_PART, type Node, partsOf, placeOf, sizeOf, withTexts } from "./parts.ts";
import type { ReceivedAttachment, ReceivedMail } from "./read-mail.ts";

/** Reads what a stranger wrote, outside of this process. */
export type MailReader = (raw: Uint8Array) => Promise<ReceivedMail>;

export const mailReader =
  ({ workshop }: Service, account: Account): MailReader =>
  (raw) =>
    workshop.run(account, "email.read", raw);

export interface FetchedMail {
  uid: number;
  isSeen: boolean;
  /** When the server got it. */
  receivedAt: string | null;
  mail: ReceivedMail;
}

/** Of all messages that are held in memory at a time. */
const LONGEST_PORTION = 8 * 1024 * 1024;

interface Message {
  message: FetchMessageObject;
  texts: Node[];
  attachments: ReceivedAttachment[];
}

/**
 * Of the open folder, without drafts, which some providers keep among the rest. Some may be gone already. They come in
 * portions, so that a hundred long ones fit into memory.
 */
export async function* fetchMails(
  client: ImapFlow,
  uids: number[],
  read: MailReader,
): AsyncGenerator<FetchedMail[]> {
  if (uids.length === 0) return;
  const wanted = { uid: true, flags: true, internalDate: true, bodyStructure: true, headers: true };
  const all = await client.fetchAll(uids.join(","), wanted, { uid: true });
  const found = all.filter(({ flags }) => !flags?.has("\\Draft") && !flags?.has("\\Deleted"));
  const messages = found.map((message) => ({ message, ...partsOf(message.bodyStructure) }));
  for (const portion of portionsOf(messages)) yield await fetchTexts(client, portion, read);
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

async function fetchTexts(
  client: ImapFlow,
  messages: Message[],
  read: MailReader,
): Promise<FetchedMail[]> {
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
    const { bodyStructure, headers = Buffer.alloc(0) } = message;
    const raw = withTexts(headers, bodyStructure, texts, bodies.get(message.uid));
    const mail = await read(raw).catch(async (error) => {
      if (Object(error).code !== "STOPPED") throw error;
      return { ...(await read(withTexts(headers, undefined, [], undefined))), text: UNREADABLE };
    });
    // Servers tell the second. Those of the same one keep their order.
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

/** Says so where the rest of a text is missing; in HTML at the top, since it may end within a tag. */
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
