/** Data in and out: imports, backup and restore. */
import type { ImportContactsReply, PreviewContactsReply } from "../../domain/api/data.ts";
import type { App, Area } from "../area.ts";
import { readBody } from "../http/read.ts";
import { contactsImport, contactsPreview } from "./fields.ts";
import { importContacts } from "./import-contacts.ts";
import { tryOut } from "./import-parts.ts";
import { once } from "./once.ts";
import { dataSteps } from "./schema.ts";

const MEGABYTE = 1024 * 1024;
const LARGE = { limit: 64 * MEGABYTE };

export const data: Area = {
  steps: dataSteps,
  routes(app) {
    contactRoutes(app);
  },
};

function contactRoutes(app: App): void {
  app.post("/import/contacts/preview", async (c) => {
    const body = await readBody(c, contactsPreview, LARGE);
    const done = c.var.account.write((tx) => tryOut(tx, () => importContacts(tx, body)));
    return c.json({
      create: done.created,
      update: done.updated,
      skip: done.skipped,
      repeats_in_file: done.repeated,
      bad_emails: done.bad_emails,
      new_companies: done.new_companies,
      named_by_phone: done.named_by_phone,
    } satisfies PreviewContactsReply);
  });

  app.post("/import/contacts", async (c) => {
    const body = await readBody(c, contactsImport, LARGE);
    const { request_id, custom_name, extra_tags, ...rows } = body;
    const tags = [`imported · ${custom_name}`, ...extra_tags];
    const reply = c.var.account.write((tx) =>
      once(tx, request_id, (): ImportContactsReply => {
        const done = importContacts(tx, { ...rows, tags });
        return {
          created: done.created,
          updated: done.updated,
          skipped: done.skipped,
          failed: 0,
          named_by_phone: done.named_by_phone,
          bad_emails: done.bad_emails,
          custom_field_warnings: done.gone_fields,
          ...(done.left_out.length > 0 ? { partial_failure: done.left_out.join(" ") } : {}),
        };
      }),
    );
    return c.json(reply);
  });
}
