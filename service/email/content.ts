/**
 * Returns the HTML and the attachments of a message. If these aren't stored here, they are read from the mail server.
 */
import type { MessageBody } from "../../domain/api/email.ts";
import { isPicture } from "../../domain/email-text.ts";
import { readFile, saveFile } from "../core/files/store.ts";
import type { ImapFlow } from "../core/providers/mail-servers.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, update } from "../core/store/account.ts";
import { withReason } from "./conversation.ts";
import { fetchMails, mailReader } from "./fetch.ts";
import { mailboxById } from "./mailboxes.ts";
import { htmlOf } from "./outgoing.ts";
import { insertPictures, MAX_PICTURE_BYTES, pictureIdsIn } from "./pictures.ts";
import { hasSameNumbering, positionOf } from "./positions.ts";
import { withMailServer } from "./sign-in.ts";
import { MAX_ATTACHMENT_BYTES, storeHtml } from "./store-message.ts";

interface StoredMessage {
  id: string;
  account_id: string;
  body_text: string | null;
  send_error: string | null;
}

interface Attachment {
  id: string;
  message_id: string;
  content_type: string;
  size_bytes: number;
  cid: string | null;
  part: string | null;
  file: string | null;
  download_status: string | null;
}

const ATTACHMENT = "id, message_id, content_type, size_bytes, cid, part, file, download_status";
/** Bytes that are fetched together. */
const CHUNK_BYTES = 1024 * 1024;

export async function bodyOf(service: Service, account: Account, id: string): Promise<MessageBody> {
  const message = messageById(account, id);
  const body_text = withReason(message.body_text, message.send_error);
  // The plain text ends with the reason why it wasn't sent, which the HTML doesn't contain.
  if (message.send_error) return { body_text, body_html: null };
  const html = hasHtml(account, id)
    ? htmlOf(account, id)
    : await fetchHtml(service, account, message).catch(() => null);
  return { body_text, body_html: html && (await withPictures(service, account, message, html)) };
}

function messageById(account: Account, id: string): StoredMessage {
  const message = account.get<StoredMessage>(
    `SELECT id, account_id, body_text, send_error FROM email_messages
     WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
  if (!message) throw refuse("NOT_FOUND", "This email is no longer there.");
  return message;
}

const hasHtml = (account: Account, id: string) =>
  account.get("SELECT 1 FROM email_html WHERE message_id = ?", id) !== undefined;

/** After a restore, only the plain text is stored. */
async function fetchHtml(
  service: Service,
  account: Account,
  message: StoredMessage,
): Promise<string | null> {
  const html = await onServer(service, account, message, async (client, uid) => {
    const read = mailReader(service, account);
    const { value: mails = [] } = await fetchMails(client, [uid], read).next();
    return mails[0]?.mail.html ?? "";
  });
  account.write((tx) => storeHtml(tx, message.id, html));
  return html || null;
}

/** Refuses if the message was moved or deleted on the server. */
async function onServer<T>(
  service: Service,
  account: Account,
  { id, account_id }: StoredMessage,
  run: (client: ImapFlow, uid: number) => Promise<T>,
): Promise<T> {
  const position = positionOf(account, id);
  const moved = () => refuse("NOT_FOUND", "The mail server no longer has this, or has moved it.");
  if (!position) throw moved();
  return withMailServer(service, account, mailboxById(account, account_id), async (client) => {
    const lock = await client.getMailboxLock(position.path, { readOnly: true });
    try {
      if (!hasSameNumbering(client, position)) throw moved();
      return await run(client, position.uid);
    } finally {
      lock.release();
    }
  });
}

export async function attachmentContent(
  service: Service,
  account: Account,
  id: string,
): Promise<Uint8Array> {
  const attachment = account.get<Attachment>(
    `SELECT ${ATTACHMENT} FROM email_attachments WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
  if (!attachment) throw refuse("NOT_FOUND", "This attachment is no longer there.");
  if (attachment.download_status === "too_large") {
    throw refuse("BODY_TOO_LARGE", "Attachment is too large to download (over 25 MB).");
  }
  if (attachment.file) return readFile(account, attachment.file);
  const message = messageById(account, attachment.message_id);
  return onServer(service, account, message, (client, uid) => download(client, uid, attachment));
}

async function download(client: ImapFlow, uid: number, { part }: Attachment): Promise<Uint8Array> {
  const options = {
    uid: true,
    decodeText: false,
    chunkSize: CHUNK_BYTES,
    maxBytes: MAX_ATTACHMENT_BYTES,
  };
  const found = await client.download(String(uid), part ?? "1", options);
  if (!found.content) throw refuse("NOT_FOUND", "The mail server no longer has this attachment.");
  return Buffer.concat(await found.content.toArray());
}

/**
 * Adds attached pictures to the HTML, and stores them for the next time. If the server can't be reached, the pictures
 * are missing.
 */
async function withPictures(
  service: Service,
  account: Account,
  message: StoredMessage,
  html: string,
): Promise<string> {
  const usedIds = pictureIdsIn(html);
  if (usedIds.size === 0) return html;
  let remaining = MAX_PICTURE_BYTES;
  const pictures = account
    .all<Attachment & { cid: string }>(
      `SELECT ${ATTACHMENT} FROM email_attachments
       WHERE message_id = ? AND cid IS NOT NULL AND deleted_at IS NULL`,
      message.id,
    )
    .filter(({ cid, content_type, size_bytes }) => {
      if (!usedIds.has(cid) || !isPicture(content_type)) return false;
      remaining -= size_bytes;
      return remaining >= 0;
    });

  const addresses = new Map<string, string>();
  const addPicture = ({ cid, content_type }: (typeof pictures)[number], content: Uint8Array) =>
    addresses.set(cid, `data:${content_type};base64,${Buffer.from(content).toString("base64")}`);
  const missing = pictures.filter(({ file }) => !file);
  for (const picture of pictures)
    if (picture.file) addPicture(picture, await readFile(account, picture.file));
  if (missing.length > 0) {
    await onServer(service, account, message, async (client, uid) => {
      for (const picture of missing) {
        const content = await download(client, uid, picture);
        addPicture(picture, content);
        // If the disk has no room, the picture is downloaded again the next time.
        const file = await saveFile(account, content).catch(() => null);
        account.write((tx) => update(tx, "email_attachments", picture.id, { file }));
      }
    }).catch(() => {});
  }
  return insertPictures(html, (cid) => addresses.get(cid));
}
