/** The tables of lead forms and their submissions. */
import { z } from "zod";
import { type Migration, recordTable } from "../../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../../core/store/tables.ts";
import { jsonOf, listOfTexts } from "../../core/store/values.ts";

export const formMigrations: Migration[] = [
  {
    name: "campaigns:forms",
    writtenAt: "2026-12-31T23:33",
    run: `
      -- fields, tags, style and data are JSON.
      ${recordTable(
        "lead_forms",
        `name TEXT NOT NULL,
         title TEXT NOT NULL,
         intro TEXT NOT NULL,
         fields TEXT NOT NULL,
         submit_label TEXT NOT NULL,
         success_message TEXT NOT NULL,
         tags TEXT NOT NULL,
         create_task INTEGER NOT NULL,
         style TEXT NOT NULL,
         redirect_url TEXT NOT NULL,
         status_id TEXT,
         status_existing INTEGER NOT NULL`,
      )}
      ${recordTable(
        "form_submissions",
        `form_id TEXT NOT NULL,
         contact_id TEXT,
         contact_name TEXT,
         -- The campaign whose link led to the form.
         campaign_id TEXT,
         data TEXT NOT NULL`,
      )}
      CREATE INDEX form_submissions_form ON form_submissions (form_id, created_at);
      CREATE INDEX form_submissions_contact ON form_submissions (contact_id);
    `,
  },
];

export const formTables: Tables = {
  lead_forms: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { status_id: outlives("contact_statuses") },
    values: {
      fields: jsonOf(
        z.array(z.looseObject({ key: z.string(), label: z.string() })),
        "a list of fields",
      ),
      tags: listOfTexts,
      style: jsonOf(z.looseObject({}), "a look"),
    },
    // The form adds these tags to new contacts.
    names: {
      columns: {
        tags:
          ({ thing, given }) =>
          (_, value) =>
            thing.table === "tags" ? given.name(value) : value,
      },
    },
  },
  form_submissions: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: {
      form_id: goesWith("lead_forms"),
      contact_id: outlives("contacts", { forgotten: true }),
      campaign_id: outlives("campaigns"),
    },
    values: { data: jsonOf(z.record(z.string(), z.string()), "a list of answers") },
  },
};
