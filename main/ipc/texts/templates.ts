import { sms } from "../../../bridge/contract/texts.ts";
import type { TemplateReply, TemplatesReply } from "../../../domain/api/texts.ts";
import { workerApi } from "../../account/worker-api.ts";
import { uploadLegacyRows } from "../../store/legacy-upload.ts";
import { type Endpoint, serve } from "../endpoint.ts";

const templatePath = (id: string) => `/templates/${encodeURIComponent(id)}`;

export function registerTemplateHandlers(endpoint: Endpoint): void {
  serve(endpoint, sms.templates, {
    async list() {
      await uploadLegacyRows("sms_templates");
      const { templates } = await workerApi<TemplatesReply>("/templates", {
        query: { type: "sms" },
      });
      return templates.toSorted((a, b) => a.created_at.localeCompare(b.created_at));
    },
    async create(fields) {
      const name = fields.name?.trim();
      const body = fields.body?.trim();
      if (!name || !body) throw new Error("Name and body are required");
      const request = { method: "POST", body: { type: "sms", name, body } } as const;
      return (await workerApi<TemplateReply>("/templates", request)).template;
    },
    async update(id, { name, body, before }) {
      const texts = Object.entries({ name, body }).filter(([, value]) => typeof value === "string");
      const changes = { ...Object.fromEntries(texts), before };
      const request = texts.length > 0 ? ({ method: "PATCH", body: changes } as const) : {};
      return (await workerApi<TemplateReply>(templatePath(id), request)).template;
    },
  });
}
