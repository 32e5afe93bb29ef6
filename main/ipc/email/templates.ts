import { type EmailTemplateFields, emailTemplates } from "../../../bridge/contract/email.ts";
import type { EmailTemplate } from "../../../domain/api/email.ts";
import { workerApi } from "../../account/worker-api.ts";
import { uploadLegacyRows } from "../../store/legacy-upload.ts";
import { type Endpoint, serve } from "../endpoint.ts";

interface Reply {
  template: EmailTemplate;
}

const templatePath = (id: string) => `/templates/${encodeURIComponent(id)}`;

export function registerEmailTemplatesHandlers(endpoint: Endpoint): void {
  serve(endpoint, emailTemplates, {
    async list() {
      await uploadLegacyRows("email_templates");
      const query = { type: "email" };
      const reply = await workerApi<{ templates: EmailTemplate[] }>("/templates", { query });
      return (reply.templates ?? []).toSorted((a, b) => (a.updated_at < b.updated_at ? 1 : -1));
    },
    async create({ name, subject, body }) {
      const fields = checkFields({ name: name ?? "", subject: subject ?? "", body: body ?? "" });
      const request = { method: "POST", body: { type: "email", ...fields } } as const;
      return (await workerApi<Reply>("/templates", request)).template;
    },
    async update(id, { before, ...patch }) {
      const fields = checkFields(patch);
      const isEmpty = Object.keys(fields).length === 0;
      const options = isEmpty ? {} : ({ method: "PATCH", body: { ...fields, before } } as const);
      return (await workerApi<Reply>(templatePath(id), options)).template;
    },
  });
}

/** Throws if a text is empty. */
function checkFields({ name, subject, body }: Partial<EmailTemplateFields>) {
  const fields: Partial<EmailTemplateFields> = {};
  if (typeof name === "string") fields.name = name.trim();
  if (typeof subject === "string") fields.subject = subject.trim();
  if (typeof body === "string") fields.body = body;
  if (fields.name === "") throw new Error("Template name is required.");
  if (fields.subject === "") throw new Error("Subject is required.");
  if (fields.body === "") throw new Error("Body is required.");
  return fields;
}
