/** The photos of contacts. Each contact has one at most. */
import { z } from "zod";
import type { ContactPhotoReply, ContactPhotosReply } from "../../domain/api/files.ts";
import type { App } from "../core/area.ts";
import { bodyLimit, contentType, fileContent, isPicture } from "../core/files/content.ts";
import { MAX_PREVIEW_BYTES } from "../core/files/record-files.ts";
import { deleteUnusedFiles, readFile, storeFile } from "../core/files/store.ts";
import { readBody } from "../core/http/read.ts";
import { refuseField } from "../core/refusal.ts";
import { type Account, insert } from "../core/store/account.ts";
import { contactById } from "./contacts.ts";

export function contactPhotoRoutes(app: App): void {
  app.get("/contact-photos", (c) => {
    const photos = c.var.account.all<{ contact_id: string; file: string }>(
      "SELECT contact_id, file FROM contact_photos WHERE deleted_at IS NULL",
    );
    return c.json({
      photos: Object.fromEntries(photos.map((photo) => [photo.contact_id, photo.file])),
    } satisfies ContactPhotosReply);
  });

  app.put("/contact-photos/:id", async (c) => {
    const body = z.object({ photo_b64: fileContent(MAX_PREVIEW_BYTES) });
    const { photo_b64: content } = await readBody(c, body, bodyLimit(MAX_PREVIEW_BYTES));
    const content_type = contentType(content);
    if (!isPicture(content_type)) {
      throw refuseField("photo_b64", "is no picture that can be shown; use a JPEG or PNG");
    }
    const { account } = c.var;
    const contact_id = c.req.param("id");
    contactById(account, contact_id);
    const current = account.get<{ file: string }>(
      "SELECT file FROM contact_photos WHERE contact_id = ? AND size_bytes = ? AND deleted_at IS NULL",
      contact_id,
      content.length,
    );
    // The same request comes again after a lost reply.
    if (current && Buffer.compare(await readFile(account, current.file), content) === 0) {
      return c.json({ file_id: current.file } satisfies ContactPhotoReply);
    }
    let former: string[] = [];
    const file_id = await storeFile(account, content, (tx, file) => {
      contactById(tx, contact_id);
      former = deletePhoto(tx, contact_id);
      const size_bytes = content.length;
      insert(tx, "contact_photos", { contact_id, content_type, size_bytes, file });
      return file;
    });
    deleteUnusedFiles(account, former);
    return c.json({ file_id } satisfies ContactPhotoReply);
  });

  app.delete("/contact-photos/:id", (c) => {
    const { account } = c.var;
    deleteUnusedFiles(
      account,
      account.write((tx) => deletePhoto(tx, c.req.param("id"))),
    );
    return c.json({ ok: true });
  });
}

function deletePhoto(tx: Pick<Account, "all">, contactId: string): string[] {
  return tx
    .all<{ file: string }>(
      "DELETE FROM contact_photos WHERE contact_id = ? RETURNING file",
      contactId,
    )
    .map(({ file }) => file);
}
