/** The requests of the list and the editor of lead forms. */
import { z } from "zod";
import {
  FORM_FIELD_TYPES,
  type FormPreview,
  type FormReply,
  type FormsReply,
  type FormTemplatesReply,
  type LeadFormFields,
  type SubmissionsReply,
} from "../../../domain/api/campaigns/forms.ts";
import { withUniqueKeys } from "../../../domain/lead-forms.ts";
import { shopOf } from "../../billing/shop.ts";
import type { App } from "../../core/area.ts";
import { color, name, readBody, text } from "../../core/http/read.ts";
import { withBefore } from "../../core/records/changes.ts";
import { checkLinks } from "../../core/records/links.ts";
import { refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import {
  createForm,
  deleteForm,
  formById,
  listForms,
  submissionsOf,
  updateForm,
  withAddress,
} from "./forms.ts";
import { previewOf } from "./page.ts";
import { formFrom, formTemplates } from "./templates.ts";

const field = z.object({
  key: text(100),
  label: text(500),
  type: z.enum(FORM_FIELD_TYPES),
  required: z.boolean().optional(),
  options: z.array(text(200)).max(200, "has more than 200 choices").optional(),
  consent: z.enum(["email", "sms", "both"]).optional(),
  default: text(200).optional(),
  text: text(2_000).optional(),
});

const style = z.object({
  button_color: color.optional(),
  background_color: color.optional(),
  text_color: color.optional(),
  font: z.enum(["system", "serif", "rounded", "mono"]).optional(),
});

const form = z
  .object({
    name: name(),
    title: text(300),
    intro: text(5_000),
    fields: z.array(field).min(1, "needs a field").max(100, "has more than 100 fields"),
    submit_label: text(100),
    success_message: text(2_000),
    tags: z.array(name(100)).max(50, "has more than 50 tags"),
    create_task: z.boolean(),
    style,
    redirect_url: text(2_000)
      .trim()
      .refine((url) => !url || isWebAddress(url), "is no web address such as https://shop.example"),
    status_id: text(100),
    status_existing: z.boolean(),
  })
  .partial() satisfies z.ZodType<Partial<LeadFormFields>>;

const isWebAddress = (url: string) => /^https?:$/.test(URL.parse(url)?.protocol ?? "");

/** The form while the user edits it. Incomplete fields are allowed. */
const draft = z.object({
  title: text(300),
  intro: text(5_000),
  fields: z.array(field).max(100, "has more than 100 fields"),
  submit_label: text(100),
  style,
});

export function formRoutes(app: App, service: Service): void {
  app.get("/forms", (c) => {
    const { account } = c.var;
    return c.json({ forms: listForms(service, account, account.id) } satisfies FormsReply);
  });

  app.get("/forms/templates", (c) =>
    c.json({ templates: formTemplates } satisfies FormTemplatesReply),
  );

  app.post("/forms", async (c) => {
    const { template_id } = await readBody(c, z.object({ template_id: text(100) }));
    const started = formFrom(template_id);
    if (!started) throw refuse("NOT_FOUND", "This template is no longer there.");
    const { account } = c.var;
    const id = account.write((tx) => createForm(tx, started));
    return c.json(
      { form: withAddress(service, account.id, formById(account, id)) } satisfies FormReply,
      201,
    );
  });

  app.get("/forms/:id", (c) => {
    const { account } = c.var;
    const found = formById(account, c.req.param("id"));
    return c.json({ form: withAddress(service, account.id, found) } satisfies FormReply);
  });

  app.patch("/forms/:id", async (c) => {
    const changes = await readBody(c, withBefore(form));
    const { account } = c.var;
    const id = c.req.param("id");
    const changed = account.write((tx) => {
      if (changes.status_id) checkLinks(tx, { status_id: changes.status_id });
      updateForm(tx, id, changes);
      return formById(tx, id);
    });
    return c.json({ form: withAddress(service, account.id, changed) } satisfies FormReply);
  });

  app.post("/forms/:id/preview", async (c) => {
    const written = await readBody(c, draft);
    const { account } = c.var;
    const shown = { ...formById(account, c.req.param("id")), ...written };
    const fields = withUniqueKeys(shown.fields);
    const html = await previewOf({ ...shown, fields }, shopOf(service, account));
    return c.json({ html } satisfies FormPreview);
  });

  app.delete("/forms/:id", (c) => {
    c.var.account.write((tx) => deleteForm(tx, c.req.param("id")));
    return c.json({ ok: true });
  });

  app.get("/forms/:id/submissions", (c) => {
    const { account } = c.var;
    const found = formById(account, c.req.param("id"));
    return c.json({
      form: withAddress(service, account.id, found),
      submissions: submissionsOf(account, found.id),
    } satisfies SubmissionsReply);
  });
}
