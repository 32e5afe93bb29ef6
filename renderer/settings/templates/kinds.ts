/** What differs between saved texts and saved letters. */
import type { Change } from "../../../domain/changes.ts";
import { apiClient } from "../../api/client.ts";

export type Kind = "sms" | "email";

export interface Template {
  id: string;
  name: string;
  /** Of letters. */
  subject?: string | null;
  body: string;
  updated_at: string;
}

export interface TemplateWords {
  name: string;
  subject: string;
  body: string;
}

interface KindOf {
  badge: string;
  none: string;
  hint: string;
  onDelete: string;
  titles: { create: string; edit: string };
  list: () => Promise<Template[]>;
  create: (words: TemplateWords) => Promise<unknown>;
  update: (id: string, words: Change<TemplateWords>) => Promise<unknown>;
  remove: (id: string) => Promise<void>;
}

const { templates: texts } = apiClient.sms;
const letters = apiClient.emailTemplates;

export const KINDS: Record<Kind, KindOf> = {
  sms: {
    badge: "SMS",
    none: "No SMS templates yet.",
    hint: "Create one to re-use across the SMS composer + bulk sends.",
    onDelete: "The template will be removed. Messages already sent with it are not affected.",
    titles: { create: "New SMS template", edit: "Edit SMS template" },
    list: () => texts.list(),
    create: ({ name, body }) => texts.create({ name, body: body.trim() }),
    update: (id, { name, body, before }) => texts.update(id, { name, body: body.trim(), before }),
    remove: (id) => texts.delete(id),
  },
  email: {
    badge: "Email",
    none: "No templates yet.",
    hint: "Save an email you send often, with merge fields like the contact's first name filled in automatically at send time. Create one to re-use across the email Compose flow + bulk sends.",
    onDelete: "The template will be removed. Emails already sent with it are not affected.",
    titles: { create: "New template", edit: "Edit template" },
    list: () => letters.list(),
    create: (words) => letters.create(words),
    update: (id, words) => letters.update(id, words),
    remove: (id) => letters.delete(id),
  },
};
