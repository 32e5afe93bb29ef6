import type { Change } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";

export type Kind = "sms" | "email";

export interface Template {
  id: string;
  name: string;
  /** Only templates for emails have a subject. */
  subject?: string | null;
  body: string;
  updated_at: string;
}

export interface TemplateFields {
  name: string;
  subject: string;
  body: string;
}

interface KindConfig {
  badge: string;
  emptyTitle: string;
  emptyHint: string;
  deleteText: string;
  titles: { create: string; edit: string };
  list: () => Promise<Template[]>;
  create: (fields: TemplateFields) => Promise<unknown>;
  update: (id: string, fields: Change<TemplateFields>) => Promise<unknown>;
  remove: (id: string) => Promise<void>;
}

const { templates: smsTemplates } = apiClient.sms;
const emailTemplates = apiClient.emailTemplates;

export const KINDS: Record<Kind, KindConfig> = {
  sms: {
    badge: "SMS",
    emptyTitle: "No SMS templates yet.",
    emptyHint: "Create one to re-use across the SMS composer + bulk sends.",
    deleteText: "The template will be removed. Messages already sent with it are not affected.",
    titles: { create: "New SMS template", edit: "Edit SMS template" },
    list: () => smsTemplates.list(),
    create: ({ name, body }) => smsTemplates.create({ name, body: body.trim() }),
    update: (id, { name, body, before }) =>
      smsTemplates.update(id, { name, body: body.trim(), before }),
    remove: (id) => smsTemplates.delete(id),
  },
  email: {
    badge: "Email",
    emptyTitle: "No templates yet.",
    emptyHint:
      "Save an email you send often, with merge fields like the contact's first name filled in automatically at send time. Create one to re-use across the email Compose flow + bulk sends.",
    deleteText: "The template will be removed. Emails already sent with it are not affected.",
    titles: { create: "New template", edit: "Edit template" },
    list: () => emailTemplates.list(),
    create: (fields) => emailTemplates.create(fields),
    update: (id, fields) => emailTemplates.update(id, fields),
    remove: (id) => emailTemplates.delete(id),
  },
};
