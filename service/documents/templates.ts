/** Templates: a PDF with its signers and fields, for documents that are sent again and again. */
import { z } from "zod";
import type {
  ReplacedPdfReply,
  SigningTemplate,
  SigningTemplateReply,
  SigningTemplatesReply,
} from "../../domain/api/documents.ts";
import type { App } from "../core/area.ts";
import { deleteUnusedFiles, readFile, saveFile } from "../core/files/store.ts";
import { pdfReply } from "../core/http/pdf-reply.ts";
import { name, prose, readBody, text } from "../core/http/read.ts";
import { refuse } from "../core/refusal.ts";
import type { Service } from "../core/service.ts";
import { insert, softDelete, type Tx, update } from "../core/store/account.ts";
import { runOnce } from "../core/store/once.ts";
import type { Db } from "../core/store/sqlite.ts";
import { writeWhenFree } from "../core/store/wait-until-free.ts";
import { checkForm, fieldList, roleList } from "./fields.ts";
import { PDF_BODY, readUploadedPdf, uploadedPdf } from "./pdfs.ts";

/**
 * Each field is optional, and one that is missing keeps its stored value. `updated_at` is not a
 * change: it names the version that the editor started from.
 */
const changes = z.object({
  name: name(200).optional(),
  message: prose(2_000),
  roles: roleList.optional(),
  fields: fieldList.optional(),
  updated_at: text(100).optional(),
});
const upload = z.object({
  request_id: text(100).optional(),
  name: name(200),
  message: prose(2_000),
  file: uploadedPdf,
  roles: roleList,
  fields: fieldList,
});

/**
 * Adds what only the server needs. `toTemplate` takes these two off again before a template goes
 * into a reply.
 */
export interface StoredTemplate extends SigningTemplate {
  file: string;
  size_bytes: number;
}

export function templateRoutes(app: App, service: Service): void {
  app.get("/documents/templates", (c) =>
    c.json({ templates: listTemplates(c.var.account) } satisfies SigningTemplatesReply),
  );

  app.get("/documents/templates/:id", (c) =>
    c.json({
      template: toTemplate(templateById(c.var.account, c.req.param("id"))),
    } satisfies SigningTemplateReply),
  );

  app.post("/documents/templates", async (c) => {
    const { account } = c.var;
    const { request_id, file: uploaded, ...fields } = await readBody(c, upload, PDF_BODY);
    const { pdf, pages } = await readUploadedPdf(service, account, uploaded);
    // Checked before the file is saved, so a refused form leaves no file behind.
    checkForm({ ...fields, pages });
    const file = await saveFile(account, pdf);
    // A repeated upload with the same `request_id` gets the id of the first one instead of a
    // second template. Without a `request_id`, each upload makes a new one.
    const { id } = await writeWhenFree(account, (tx) =>
      runOnce(tx, request_id && `template ${request_id}`, () => {
        const row = columns({ ...fields, message: fields.message ?? null, pages });
        return { id: insert(tx, "signing_templates", { ...row, file, size_bytes: pdf.length }) };
      }),
    );
    const template = toTemplate(templateById(account, id));
    return c.json({ template } satisfies SigningTemplateReply, 201);
  });

  app.patch("/documents/templates/:id", async (c) => {
    const id = c.req.param("id");
    // `updated_at` is taken out here, otherwise `columns` would write the editor's old value into
    // the row.
    const { updated_at, ...patch } = await readBody(c, changes);
    const template = c.var.account.write((tx) => {
      const before = templateById(tx, id);
      // Two people may edit the same template. Whoever saves last from an outdated version is
      // refused and gets the present one to compare. A body without `updated_at` skips this check
      // and overwrites.
      if (updated_at && updated_at !== before.updated_at) {
        throw refuse("CHANGED", "Somebody else has changed this template in the meantime.", {
          present: toTemplate(before),
        });
      }
      // The form is checked as it will be after the change. If only the roles are sent, they have
      // to fit the stored fields. Values that are undefined must go first, because spreading them
      // would hide the stored ones.
      checkForm({ ...before, ...withoutUndefined(patch) });
      update(tx, "signing_templates", id, columns(patch));
      return templateById(tx, id);
    });
    return c.json({ template: toTemplate(template) } satisfies SigningTemplateReply);
  });

  /** Replaces the PDF. Documents that were sent before keep the former one. */
  app.post("/documents/templates/:id/file", async (c) => {
    const { account } = c.var;
    const id = c.req.param("id");
    const body = await readBody(c, z.object({ file: uploadedPdf }), PDF_BODY);
    // Called only for its refusal, so a missing template is noticed before the PDF is read and
    // saved. The transaction below loads the template again, since it may have changed during the
    // waiting.
    templateById(account, id);
    const { pdf, pages } = await readUploadedPdf(service, account, body.file);
    const file = await saveFile(account, pdf);
    const { formerFile, dropped } = await writeWhenFree(account, (tx) => {
      const before = templateById(tx, id);
      const { fields, file: formerFile } = before;
      countFileWithRequest(tx, before);
      // Pages count from 0, so a new PDF with two pages keeps the fields on pages 0 and 1 and
      // drops one on page 2. The dropped fields are returned, so that the user can be told.
      const kept = fields.filter(({ page }) => page < pages.length);
      const row = columns({ pages, fields: kept });
      update(tx, "signing_templates", id, { ...row, file, size_bytes: pdf.length });
      return { formerFile, dropped: fields.filter((field) => !kept.includes(field)) };
    });
    // Comes after the transaction, when the template no longer points to the former file. Requests
    // sent without prefilled answers may still share that file, so it can't simply be deleted.
    deleteUnusedFiles(account, [formerFile]);
    const template = toTemplate(templateById(account, id));
    return c.json({
      template,
      dropped_fields: dropped.length,
      dropped,
    } satisfies ReplacedPdfReply);
  });

  app.get("/documents/templates/:id/file", async (c) => {
    const { account } = c.var;
    return pdfReply(await readFile(account, templateById(account, c.req.param("id")).file));
  });

  app.delete("/documents/templates/:id", (c) => {
    c.var.account.write((tx) => {
      const id = c.req.param("id");
      // Doesn't refuse if the template is gone, so deleting twice succeeds. As deleted templates
      // aren't found, the second time doesn't add the file's size to a request again.
      const template = findTemplate(tx, id);
      if (template) countFileWithRequest(tx, template);
      softDelete(tx, "signing_templates", id);
    });
    return c.json({ ok: true });
  });
}

/** The template's file may still belong to sent documents. One of these then counts its size. */
const countFileWithRequest = (tx: Tx, { file, size_bytes }: StoredTemplate) =>
  tx.run(
    `UPDATE signing_requests SET size_bytes = size_bytes + ?
     WHERE id = (SELECT id FROM signing_requests WHERE file = ? AND deleted_at IS NULL LIMIT 1)`,
    size_bytes,
    file,
  );

type TemplateRow = Record<string, string>;

export const listTemplates = (db: Db): SigningTemplate[] =>
  db
    .all<TemplateRow>(
      "SELECT * FROM signing_templates WHERE deleted_at IS NULL ORDER BY folded(name), id",
    )
    .map((row) => toTemplate(readRow(row)));

/**
 * Leaves a missing template to the caller: deleting ignores it, while `templateById` turns it into
 * a refusal.
 */
function findTemplate(db: Db, id: string): StoredTemplate | undefined {
  const row = db.get<TemplateRow>(
    "SELECT * FROM signing_templates WHERE id = ? AND deleted_at IS NULL",
    id,
  );
  return row && readRow(row);
}

export function templateById(db: Db, id: string): StoredTemplate {
  const template = findTemplate(db, id);
  if (!template) throw refuse("NOT_FOUND", "This template is no longer there.");
  return template;
}

/**
 * These columns hold lists as JSON text. `columns` recognises lists by their type when writing,
 * but reading needs the names, so a new list column has to be added here.
 */
const JSON_COLUMNS = ["pages", "roles", "fields"] as const;

/**
 * The parsed lists are spread last and so replace the raw text of the same names. A column that is
 * null becomes an empty list.
 */
function readRow(row: TemplateRow): StoredTemplate {
  const lists = JSON_COLUMNS.map((name) => [name, JSON.parse(row[name] ?? "[]")]);
  return { ...row, ...Object.fromEntries(lists) } as unknown as StoredTemplate;
}

/**
 * Undefined means "not mentioned" and is removed, while null stays and empties the column. A
 * change of the name alone thus leaves the message untouched.
 */
const withoutUndefined = <Fields extends object>(fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;

/**
 * Turns lists into JSON and leaves text and null as they are. The test for a value besides the
 * type is needed because `typeof null` is "object": without it, an emptied message would be stored
 * as the word "null".
 */
const columns = (fields: Partial<SigningTemplate>): Record<string, string | null> =>
  Object.fromEntries(
    Object.entries(withoutUndefined(fields)).map(([name, value]) => [
      name,
      typeof value === "object" && value ? JSON.stringify(value) : (value as string | null),
    ]),
  );

/**
 * Picks the fields by name, so the stored file, its size and other columns of the row don't slip
 * into a reply.
 */
const toTemplate = ({ id, name, message, pages, roles, fields, updated_at }: StoredTemplate) =>
  ({ id, name, message, pages, roles, fields, updated_at }) satisfies SigningTemplate;
