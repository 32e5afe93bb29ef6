/**
 * Pictures and files of texts. Outgoing ones are stored where the provider can fetch them, incoming ones are
 * downloaded.
 */

import type { Hono } from "hono";
import { z } from "zod";
import type { PictureReply, TextMedium } from "../../domain/api/texts.ts";
import { DAY_MS } from "../../domain/durations.ts";
import type { App } from "../core/area.ts";
import { bodyLimit, contentType, fileContent } from "../core/files/content.ts";
import { deleteUnusedFiles, fileStream, readFile, storeFile } from "../core/files/store.ts";
import { accountById } from "../core/guests/private-links.ts";
import { publicAddress } from "../core/http/public-address.ts";
import { readBody, text } from "../core/http/read.ts";
import { type JobHandler, schedule } from "../core/jobs/jobs.ts";
import { hostPicture } from "../core/providers/twilio-pictures.ts";
import { Refusal, refuse, refuseField } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { type Account, insert, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";
import { connectedTwilio, twilioFor } from "../phone/connection.ts";

const MAX_BYTES = 5 * 1024 * 1024;
const MAX_PICTURES = 3;
const EXTENSIONS: Readonly<Record<string, string | undefined>> = {
  "image/jpeg": "jpg",
  "image/png": "png",
  "image/gif": "gif",
};

interface Medium {
  id: string;
  content_type: string;
  size_bytes: number | null;
  /** Null until an incoming file is downloaded. */
  file: string | null;
  /** Its address at the provider. */
  remote: string | null;
  updated_at: string;
}

const upload = z.object({
  data_b64: fileContent(MAX_BYTES),
  mime: text(100).optional(),
  original_filename: text(1_000).nullish(),
});

export function pictureRoutes(app: App, service: Service): void {
  app.post("/sms-messages/media", async (c) => {
    const { data_b64: content } = await readBody(c, upload, bodyLimit(MAX_BYTES));
    const type = contentType(content);
    const extension = EXTENSIONS[type];
    if (!extension) throw refuseField("data_b64", "is no JPG, PNG or GIF");
    const { account } = c.var;
    // Otherwise the provider couldn't fetch the picture. Screens tell the user then that pictures can't be sent yet.
    if (!publicAddress(service) && !connectedTwilio(service, account)) {
      throw refuse("NOT_FOUND", "Connect your Twilio account to send pictures.");
    }
    deleteUnusedPictures(account);
    const fields = { content_type: type, size_bytes: content.length };
    const id = await storeFile(account, content, (tx, file) =>
      insert(tx, "sms_media", { ...fields, file }),
    );
    // Uploading takes a while, so it begins while the user is still writing.
    await addressOf(service, account, mediumById(account, id));
    const reply = { media_id: `${id}.${extension}`, content_type: type, size: content.length };
    return c.json(reply satisfies PictureReply, 201);
  });

  app.get("/sms-messages/:id/media/:index", async (c) => {
    const { account } = c.var;
    const medium = account.get<Medium>(
      "SELECT * FROM sms_media WHERE message_id = ? AND position = ? AND deleted_at IS NULL",
      c.req.param("id"),
      Number(c.req.param("index")),
    );
    if (!medium) throw refuse("NOT_FOUND", "This picture is no longer there.");
    if (!medium.file) await fetchMedium(service, account, medium);
    return toResponse(account, mediumById(account, medium.id));
  });
}

/**
 * The provider can't sign in here. So this serves only pictures that are being sent, under names that nobody can guess.
 */
export function publicPictureRoutes(app: Hono, service: Service): void {
  app.get("/twilio/:account/pictures/:name", (c) => {
    const id = c.req.param("name").split(".")[0] ?? "";
    const account = accountById(service, c.req.param("account"));
    const since = timeAfter(service.now().toISOString(), -2 * DAY_MS);
    const medium = account?.get<Medium>(
      `SELECT * FROM sms_media WHERE id = ? AND file IS NOT NULL AND updated_at > ?
         AND message_id IN (SELECT id FROM sms_messages WHERE direction = 'outbound')`,
      id,
      since,
    );
    if (!account || !medium) throw refuse("NOT_FOUND", "There is no such picture.");
    return toResponse(account, medium);
  });
}

export function uploadedPictures(db: Db, mediaIds: readonly string[]): Medium[] {
  const ids = [...new Set(mediaIds)];
  if (ids.length > MAX_PICTURES) {
    throw refuseField("media_ids", `holds more than ${MAX_PICTURES} pictures`);
  }
  return ids.map((id) => mediumById(db, id.split(".")[0] ?? ""));
}

/** Each text has rows of its own, so that the same pictures can be sent again after a failure. */
export function attachPictures(tx: Tx, textId: string, pictures: readonly Medium[]): void {
  for (const [position, { content_type, size_bytes, file, remote }] of pictures.entries()) {
    const fields = { message_id: textId, position, content_type, size_bytes, file, remote };
    insert(tx, "sms_media", fields);
  }
}

export async function addressesOfPictures(
  service: Service,
  account: Account,
  textId: string,
): Promise<string[]> {
  const addresses: string[] = [];
  for (const medium of mediaOf(account, textId)) {
    addresses.push(await addressOf(service, account, medium));
  }
  return addresses;
}

async function addressOf(service: Service, account: Account, medium: Medium): Promise<string> {
  const { id, content_type: type, file, remote, updated_at } = medium;
  const name = `${id}.${EXTENSIONS[type] ?? "bin"}`;
  const base = publicAddress(service);
  if (base) {
    // The public route only serves pictures whose row was updated lately.
    account.write((tx) => update(tx, "sms_media", id, {}));
    return `${base}/twilio/${account.id}/pictures/${name}`;
  }
  const now = service.now();
  const isFresh = now.getTime() - Date.parse(updated_at) < DAY_MS;
  if (remote && isFresh) return remote;
  const content = await readFile(account, file ?? "");
  const address = await hostPicture(twilioFor(service, account), { name, type, content }, now);
  account.write((tx) => update(tx, "sms_media", id, { remote: address }));
  return address;
}

/** Stores which files came with a text. They are downloaded soon, because the provider may delete them. */
export function expectMedia(
  tx: Tx,
  textId: string,
  media: readonly (Pick<TextMedium, "content_type"> & { address: string })[],
): void {
  for (const [position, { content_type, address: remote }] of media.entries()) {
    const id = insert(tx, "sms_media", { message_id: textId, position, content_type, remote });
    schedule(tx, { kind: "texts.fetch", key: id, dueAt: tx.now, payload: { id } });
  }
}

export const fetchMediaJob: JobHandler<{ id: string }> = {
  async run({ service, account, payload: { id } }) {
    try {
      const medium = mediumById(account, id);
      if (!medium.file) await fetchMedium(service, account, medium);
    } catch (error) {
      // The file was deleted, or the account is no longer connected. The user gets this error when opening the picture.
      const isOver = error instanceof Refusal && error.code !== "TWILIO_UNREACHABLE";
      if (!isOver) throw error;
    }
  },
};

async function fetchMedium(service: Service, account: Account, medium: Medium): Promise<void> {
  const content = await twilioFor(service, account).content(medium.remote ?? "");
  await storeFile(account, content, (tx, file) =>
    update(tx, "sms_media", medium.id, { file, size_bytes: content.length }),
  );
}

function mediaOf(db: Db, textId: string): Medium[] {
  return db.all(
    "SELECT * FROM sms_media WHERE message_id = ? AND deleted_at IS NULL ORDER BY position",
    textId,
  );
}

function mediumById(db: Db, id: string): Medium {
  const medium = db.get<Medium>("SELECT * FROM sms_media WHERE id = ? AND deleted_at IS NULL", id);
  if (!medium) throw refuse("NOT_FOUND", "This picture is no longer there. Add it again.");
  return medium;
}

function deleteUnusedPictures(account: Account): void {
  const deleted = account.write((tx) =>
    tx.all<{ file: string }>(
      "DELETE FROM sms_media WHERE message_id IS NULL AND created_at < ? RETURNING file",
      timeAfter(tx.now, -DAY_MS),
    ),
  );
  deleteUnusedFiles(
    account,
    deleted.map(({ file }) => file),
  );
}

async function toResponse(account: Account, { file, content_type }: Medium): Promise<Response> {
  const headers = {
    "content-type": content_type,
    // Keeps a browser from running the file.
    "content-disposition": "attachment",
    "x-content-type-options": "nosniff",
  };
  return new Response(fileStream(account, file ?? ""), { headers });
}
