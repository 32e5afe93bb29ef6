/** Stores logos and pictures for good, because documents and emails that were sent show them. */
import type { Hono } from "hono";
import { z } from "zod";
import type { App } from "../../core/area.ts";
import { bodyLimit, contentType, fileContent, isPicture } from "../../core/files/content.ts";
import { fileStream, readFile, storeFile } from "../../core/files/store.ts";
import { accountById } from "../../core/guests/private-links.ts";
import { readBody, text } from "../../core/http/read.ts";
import { refuse, refuseField } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert } from "../../core/store/account.ts";
import { imageAddress } from "../settings.ts";

const MAX_IMAGE_BYTES = 5 * 1024 * 1024;

interface Image {
  file: string;
  content_type: string;
}

export function imageRoutes(app: App): void {
  app.post("/campaigns/upload-image", async (c) => {
    const body = z.object({
      data_b64: fileContent(MAX_IMAGE_BYTES),
      mime: text(100).nullish(),
      original_filename: text(500).nullish(),
    });
    const { data_b64: content } = await readBody(c, body, bodyLimit(MAX_IMAGE_BYTES));
    const content_type = contentType(content);
    if (!isPicture(content_type)) {
      throw refuse("INVALID_BODY", "This is no picture that can be shown. Use a PNG or JPG.");
    }
    const { account } = c.var;
    const size_bytes = content.length;
    const id = await storeFile(account, content, (tx, file) =>
      insert(tx, "shop_images", { content_type, size_bytes, file }),
    );
    return c.json({ url: imageAddress(account.id, id) }, 201);
  });
}

export function publicImageRoutes(app: Hono, service: Service): void {
  app.get("/images/:account/:id", async (c) => {
    const { account: accountId, id } = c.req.param();
    const account = accountById(service, accountId);
    if (!account) throw noImage();
    const { file, content_type } = imageById(account, id);
    // The type may come from a forged backup, and browsers would run a web page under the shop's name.
    if (!isPicture(content_type)) throw noImage();
    return c.body(fileStream(account, file), 200, {
      "content-type": content_type,
      "content-security-policy": "default-src 'none'",
      "x-content-type-options": "nosniff",
      "cache-control": "public, max-age=31536000, immutable",
    });
  });
}

/** Returns the image itself, for PDFs. */
export async function imageContent(
  account: Account,
  id: string | null,
): Promise<Uint8Array | undefined> {
  return id ? readFile(account, imageById(account, id).file) : undefined;
}

/** Returns the id in an address that `upload-image` has returned. Null removes the logo. */
export function readLogo(account: Account, address: string | null): string | null {
  if (!address) return null;
  const id = address.split("/").at(-1) ?? "";
  if (imageAddress(account.id, id) !== address)
    throw refuseField("logo_url", "names no image of this account");
  const { content_type } = imageById(account, id);
  if (!["image/png", "image/jpeg"].includes(content_type)) {
    throw refuseField("logo_url", "is neither a PNG nor a JPG, which all mail programs show");
  }
  return id;
}

export function imageById(account: Account, id: string): Image {
  const image = account.get<Image>("SELECT file, content_type FROM shop_images WHERE id = ?", id);
  if (!image) throw noImage();
  return image;
}

const noImage = () => refuse("NOT_FOUND", "There is no such image.");
