/** The routes for files of contacts, companies and deals. */
import { z } from "zod";
import {
  FILE_OWNERS,
  type FileOwner,
  type RecordFile,
  type RecordFileReply,
  type RecordFilesReply,
} from "../../../domain/api/files.ts";
import type { App } from "../area.ts";
import { name, readBody, readQuery, text } from "../http/read.ts";
import { mergeWithStored, withBefore } from "../records/changes.ts";
import { refuse, refuseField } from "../refusal.ts";
import type { Service } from "../service.ts";
import { type Account, insert, update } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";
import { isCounted, tablesWhere } from "../store/tables.ts";
import { bodyLimit, contentType, fileContent, isPicture, isVideo } from "./content.ts";
import {
  deleteUnusedFiles,
  fileIdsInRows,
  fileStream,
  readFile,
  saveFile,
  storeFile,
} from "./store.ts";

const MEGABYTE = 1024 * 1024;
const MAX_FILE_BYTES = 50 * MEGABYTE;
export const MAX_PREVIEW_BYTES = MEGABYTE;

const TABLES: Record<FileOwner, string> = {
  contact: "contacts",
  company: "companies",
  deal: "deals",
};

interface StoredFile {
  id: string;
  name: string;
  content_type: string;
  size_bytes: number;
  file: string;
  thumb: string | null;
  created_at: string;
}

const owner = { entity_type: z.enum(FILE_OWNERS), entity_id: text(100).min(1, "is missing") };
const upload = z.object({
  ...owner,
  name: name(),
  content_type: text(200).nullish(),
  data_b64: fileContent(MAX_FILE_BYTES),
  thumb_b64: fileContent(MAX_PREVIEW_BYTES).nullish(),
});

export function recordFileRoutes(app: App, service: Service): void {
  app.get("/record-files", async (c) => {
    const { entity_type, entity_id } = readQuery(c, z.object(owner));
    const { account } = c.var;
    const files = account.all<StoredFile>(
      `SELECT * FROM record_files WHERE entity_id = ? AND entity_type = ? AND deleted_at IS NULL
       ORDER BY created_at DESC, id DESC`,
      entity_id,
      entity_type,
    );
    const used_bytes = usedBytes(account);
    const room = Math.max(0, await service.sizes.roomForFiles(account));
    return c.json({
      files: files.map(toRecordFile),
      used_bytes,
      quota_bytes: used_bytes + room,
    } satisfies RecordFilesReply);
  });

  app.post("/record-files", async (c) => {
    const { account } = c.var;
    const body = await readBody(c, upload, bodyLimit(MAX_FILE_BYTES + MAX_PREVIEW_BYTES));
    const { entity_type, entity_id, data_b64: content, thumb_b64: preview } = body;
    const size_bytes = content.length;
    const assertRecord = (db: Db) => {
      const sql = `SELECT id FROM ${TABLES[entity_type]} WHERE id = ? AND deleted_at IS NULL`;
      if (!db.get(sql, entity_id)) throw refuse("INVALID_BODY", "This record is no longer there.");
    };
    assertRecord(account);
    const type = contentType(content, body.content_type ?? "");
    const thumb =
      preview && isPicture(contentType(preview)) ? await saveFile(account, preview) : null;
    const id = await storeFile(account, content, (tx, file) => {
      // Checks again, because the record may have been deleted meanwhile.
      assertRecord(tx);
      const fields = { entity_type, entity_id, name: body.name, content_type: type, size_bytes };
      return insert(tx, "record_files", { ...fields, file, thumb });
    });
    return c.json({ file: toRecordFile(fileById(account, id)) } satisfies RecordFileReply, 201);
  });

  app.patch("/record-files/:id", async (c) => {
    const fields = await readBody(c, withBefore(z.object({ name: name() })));
    const { account } = c.var;
    const id = c.req.param("id");
    account.write((tx) => {
      update(tx, "record_files", id, mergeWithStored(fileById(tx, id), fields));
    });
    return c.json({ file: toRecordFile(fileById(account, id)) } satisfies RecordFileReply);
  });

  app.delete("/record-files/:id", (c) => {
    const { account } = c.var;
    // Deletes the file for good. It can't be restored like a record.
    const gone = account.write((tx) =>
      tx.all<StoredFile>("DELETE FROM record_files WHERE id = ? RETURNING *", c.req.param("id")),
    );
    deleteUnusedFiles(
      account,
      gone.flatMap(({ file, thumb }) => [file, thumb]),
    );
    return c.json({ ok: true });
  });

  app.put("/record-files/:id/thumb", async (c) => {
    const body = z.object({ thumb_b64: fileContent(MAX_PREVIEW_BYTES) });
    const { thumb_b64: preview } = await readBody(c, body, bodyLimit(MAX_PREVIEW_BYTES));
    if (!isPicture(contentType(preview))) throw refuseField("thumb_b64", "is no picture");
    const { account } = c.var;
    const { id, thumb: former } = fileById(account, c.req.param("id"));
    await storeFile(account, preview, (tx, thumb) => update(tx, "record_files", id, { thumb }));
    deleteUnusedFiles(account, [former]);
    return c.json({ ok: true });
  });

  app.get("/record-files/:id/thumb", async (c) => {
    const { thumb, ...stored } = await findFile(c.var.account, c.req.param("id"));
    if (!thumb) return pictureResponse(c.var.account, stored);
    return fileResponse(c.var.account, thumb, "image/jpeg");
  });

  app.get("/record-files/:id/view", async (c) =>
    pictureResponse(c.var.account, await findFile(c.var.account, c.req.param("id"))),
  );

  app.get("/record-files/:id/download", async (c) => {
    const { file, content_type } = await findFile(c.var.account, c.req.param("id"));
    return fileResponse(c.var.account, file, content_type);
  });
}

function usedBytes(account: Account): number {
  const sizes = tablesWhere(account.tables, isCounted).map(
    (table) => `SELECT size_bytes FROM ${table} WHERE deleted_at IS NULL`,
  );
  const used = account.get<{ bytes: number | null }>(
    `SELECT sum(size_bytes) AS bytes FROM (${sizes.join(" UNION ALL ")})`,
  );
  return used?.bytes ?? 0;
}

function fileById(db: Db, id: string): StoredFile {
  const file = db.get<StoredFile>(
    "SELECT * FROM record_files WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  if (!file) throw refuse("NOT_FOUND", "This file is no longer there.");
  return file;
}

/** Finds a file of a record by its row, or any other stored file, such as a contact's photo, by the file's id. */
async function findFile(
  account: Account,
  id: string,
): Promise<Pick<StoredFile, "file" | "content_type" | "thumb">> {
  const [file] = fileIdsInRows(account, account.tables, "= ? AND deleted_at IS NULL", id);
  if (!file) return fileById(account, id);
  return { file, content_type: contentType(await readFile(account, file)), thumb: null };
}

function toRecordFile({ id, name, content_type, size_bytes, created_at }: StoredFile): RecordFile {
  return {
    id,
    name,
    content_type,
    size_bytes,
    created_at,
    is_picture: isPicture(content_type),
    is_video: isVideo(content_type),
  };
}

function pictureResponse(
  account: Account,
  { file, content_type }: Pick<StoredFile, "file" | "content_type">,
) {
  if (!isPicture(content_type)) throw refuse("NOT_FOUND", "There is no picture of this file.");
  return fileResponse(account, file, content_type);
}

async function fileResponse(account: Account, file: string, type: string): Promise<Response> {
  const headers = {
    "content-type": type,
    // Keeps a browser from running a script in the file.
    "content-disposition": "attachment",
    "x-content-type-options": "nosniff",
  };
  return new Response(fileStream(account, file), { headers });
}
