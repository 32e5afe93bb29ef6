/** The whole text of a message and what is attached to it, read from the mail server where it lies only there. */
import type { MessageBody } from "../../domain/api/email.ts";
import { isPicture } from "../../domain/email-text.ts";
import { readFile, saveFile } from "../ground/files/store.ts";
import type { ImapFlow } from "../ground/providers/mail-servers.ts";
import { refuse } from "../ground/refusal.ts";
import type { Service } from "../ground/service.ts";
import { type Account, update } from "../ground/store/account.ts";
import { accessTo } from "./access.ts";
import { fetchMails, mailReader } from "./fetch.ts";
import { LARGEST_ATTACHMENT, storeHtml } from "./file-message.ts";
import { mailboxById } from "./mailboxes.ts";
import { htmlOf } from "./outgoing.ts";
import { fillPlaces, MOST_PICTURES, placedPictures } from "./pictures.ts";
import { isNumberedAs, placeOf } from "./places.ts";
import { withReason } from "./reading.ts";

interface Stored {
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
/** Asked for at once. */
const PORTION = 1024 * 1024;

export async function bodyOf(service: Service, account: Account, id: string): Promise<MessageBody> {
  const message = messageById(account, id);
  const body_text = withReason(message.body_text, message.send_error);
  // It says why it wasn't sent, which its formatted text doesn't.
  if (message.send_error) return { body_text, body_html: null };
  const html = isPacked(account, id)
    ? htmlOf(account, id)
    : await fetchHtml(service, account, message).catch(() => null);
  return { body_text, body_html: html && (await withPictures(service, account, message, html)) };
}

function messageById(account: Account, id: string): Stored {
  const message = account.get<Stored>(
    `SELECT id, account_id, body_text, send_error FROM email_messages
     WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
  if (!message) throw refuse("NOT_FOUND", "This email is no longer there.");
  return message;
}

const isPacked = (account: Account, id: string) =>
  account.get("SELECT 1 FROM email_html WHERE message_id = ?", id) !== undefined;

/** A restored backup has the plain texts only. */
async function fetchHtml(
  service: Service,
  account: Account,
  message: Stored,
): Promise<string | null> {
  const html = await atServer(service, account, message, async (client, uid) => {
    const read = mailReader(service, account);
    const { value: mails = [] } = await fetchMails(client, [uid], read).next();
    return mails[0]?.mail.html ?? "";
  });
  account.write((tx) => storeHtml(tx, message.id, html));
  return html || null;
}

/** Refuses when the message is no longer where it was. */
async function atServer<T>(
  service: Service,
  account: Account,
  { id, account_id }: Stored,
  run: (client: ImapFlow, uid: number) => Promise<T>,
): Promise<T> {
  const place = placeOf(account, id);
  const moved = () => refuse("NOT_FOUND", "The mail server no longer has this, or has moved it.");
  if (!place) throw moved();
  return accessTo(service, account, mailboxById(account, account_id), async (client) => {
    const lock = await client.getMailboxLock(place.path, { readOnly: true });
    try {
      if (!isNumberedAs(client, place)) throw moved();
      return await run(client, place.uid);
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
  return atServer(service, account, message, (client, uid) => download(client, uid, attachment));
}

async function download(client: ImapFlow, uid: number, { part }: Attachment): Promise<Uint8Array> {
  const options = {
    uid: true,
    decodeText: false,
    chunkSize: PORTION,
    maxBytes: LARGEST_ATTACHMENT,
  };
  const found = await client.download(String(uid), part ?? "1", options);
  if (!found.content) throw refuse("NOT_FOUND", "The mail server no longer has this attachment.");
  return Buffer.concat(await found.content.toArray());
}

/** The text with the pictures that came along with it, which are kept from then on. Without the server it has none. */
async function withPictures(
  service: Service,
  account: Account,
  message: Stored,
  html: string,
): Promise<string> {
  const placed = placedPictures(html);
  if (placed.size === 0) return html;
  let room = MOST_PICTURES;
  const pictures = account
    .all<Attachment & { cid: string }>(
      `SELECT ${ATTACHMENT} FROM email_attachments
       WHERE message_id = ? AND cid IS NOT NULL AND deleted_at IS NULL`,
      message.id,
    )
    .filter(({ cid, content_type, size_bytes }) => {
      if (!placed.has(cid) || !isPicture(content_type)) return false;
      room -= size_bytes;
      return room >= 0;
    });

  const addresses = new Map<string, string>();
  const put = ({ cid, content_type }: (typeof pictures)[number], content: Uint8Array) =>
    addresses.set(cid, `data:${content_type};base64,${Buffer.from(content).toString("base64")}`);
  const missing = pictures.filter(({ file }) => !file);
  for (const one of pictures) if (one.file) put(one, await readFile(account, one.file));
  if (missing.length > 0) {
    await atServer(service, account, message, async (client, uid) => {
      for (const picture of missing) {
        const content = await download(client, uid, picture);
        put(picture, content);
        const file = await saveFile(account, content);
        account.write((tx) => update(tx, "email_attachments", picture.id, { file }));
      }
    }).catch(() => {});
  }
  return fillPlaces(html, (cid) => addresses.get(cid));
}
