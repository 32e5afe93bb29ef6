/** Templates for texts and emails. */
import { z } from "zod";
import {
  type MessageTemplate,
  TEMPLATE_TYPES,
  type TemplateReply,
  type TemplatesReply,
} from "../../domain/api/texts.ts";
import { FIRST_TEMPLATES } from "../../domain/first-records.ts";
import type { App } from "../core/area.ts";
import { name, readBody, readQuery, text } from "../core/http/read.ts";
import { mergeWithStored, withBefore } from "../core/records/changes.ts";
import { refuse } from "../core/refusal.ts";
import { insert, softDelete, type Tx, update } from "../core/store/account.ts";
import type { Db } from "../core/store/sqlite.ts";
import { timeAfter } from "../core/store/times.ts";

const type = z.enum(TEMPLATE_TYPES);
const template = z.object({
  name: name(),
  subject: text(2_000).nullish(),
  body: text(100_000),
});

export function templateRoutes(app: App): void {
  app.get("/templates", (c) => {
    const query = readQuery(c, z.object({ type: type.optional() }));
    return c.json({ templates: templates(c.var.account, query.type) } satisfies TemplatesReply);
  });

  app.post("/templates", async (c) => {
    const fields = await readBody(c, template.extend({ type }));
    const made = c.var.account.write((tx) => createTemplate(tx, fields));
    return c.json({ template: made } satisfies TemplateReply, 201);
  });

  app.get("/templates/:id", (c) =>
    c.json({ template: templateById(c.var.account, c.req.param("id")) } satisfies TemplateReply),
  );

  app.patch("/templates/:id", async (c) => {
    const body = await readBody(c, withBefore(template.partial()));
    const id = c.req.param("id");
    const changed = c.var.account.write((tx) => {
      update(tx, "message_templates", id, mergeWithStored(templateById(tx, id), body));
      return templateById(tx, id);
    });
    return c.json({ template: changed } satisfies TemplateReply);
  });

  app.delete("/templates/:id", (c) => {
    c.var.account.write((tx) => softDelete(tx, "message_templates", c.req.param("id")));
    return c.json({ ok: true });
  });
}

function templates(db: Db, type?: MessageTemplate["type"]): MessageTemplate[] {
  return db.all(
    `SELECT id, type, name, subject, body, created_at, updated_at FROM message_templates
     WHERE deleted_at IS NULL AND type = coalesce(?, type) ORDER BY created_at, id`,
    type,
  );
}

function templateById(db: Db, id: string): MessageTemplate {
  const found = templates(db).find((template) => template.id === id);
  if (!found) throw refuse("NOT_FOUND", "This template is no longer there.");
  return found;
}

export function seedTemplates(tx: Tx): void {
  for (const [i, fields] of FIRST_TEMPLATES.entries()) {
    // Gives each its own time, because templates are listed by time.
    const created_at = timeAfter(tx.now, i - FIRST_TEMPLATES.length);
    insert(tx, "message_templates", { type: "sms", ...fields, created_at });
  }
}

/** Several computers may upload the templates of older versions, so an identical one isn't added. */
function createTemplate(
  tx: Tx,
  fields: z.output<typeof template> & Pick<MessageTemplate, "type">,
): MessageTemplate {
  const same = templates(tx, fields.type).find(
    (template) =>
      template.name === fields.name &&
      template.body === fields.body &&
      (template.subject ?? "") === (fields.subject ?? ""),
  );
  return same ?? templateById(tx, insert(tx, "message_templates", { ...fields }));
}
