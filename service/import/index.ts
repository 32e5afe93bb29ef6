/** Imports records from files, and undoes imports. */
import { randomUUID } from "node:crypto";
import type {
  BatchesReply,
  ImportContactsReply,
  ImportEntityReply,
  PreviewContactsReply,
  PreviewEntityReply,
  UndoneReply,
} from "../../domain/api/import.ts";
import type { ConsequencesReply } from "../../domain/api/records.ts";
import type { App, Area } from "../core/area.ts";
import { readBody } from "../core/http/read.ts";
import { batches, batchMigrations, batchTables, withUndo } from "../core/records/undo.ts";
import { replyTo, runOnce } from "../core/store/once.ts";
import { keepSnapshot } from "../data/snapshot.ts";
import { importCompanies } from "./companies.ts";
import { importContacts } from "./contacts.ts";
import { importDeals } from "./deals.ts";
import { companiesImport, contactsImport, contactsPreview, dealsImport } from "./fields.ts";
import { warningsBeforeUndo } from "./later-work.ts";
import { dryRun } from "./shared.ts";
import { undoBatch } from "./undoing.ts";

const MEGABYTE = 1024 * 1024;
const LARGE_BODY = { limit: 64 * MEGABYTE };

export const imports: Area = {
  migrations: batchMigrations,
  tables: batchTables,
  routes(app) {
    contactRoutes(app);
    companyRoutes(app);
    dealRoutes(app);
    batchRoutes(app);
  },
};

function batchRoutes(app: App): void {
  app.get("/batches", (c) => c.json({ batches: batches(c.var.account) } satisfies BatchesReply));

  app.get("/batches/:id/consequences", async (c) => {
    const consequences = await warningsBeforeUndo(c.var.account, c.req.param("id"));
    return c.json({ consequences } satisfies ConsequencesReply);
  });

  app.post("/batches/:id/undo", (c) => {
    const done = c.var.account.write((tx) => undoBatch(tx, c.req.param("id")));
    return c.json(done satisfies UndoneReply);
  });
}

const batchOf = ({ batch_id, custom_name }: { batch_id?: string; custom_name?: string }) => ({
  id: batch_id ?? randomUUID(),
  name: custom_name || "A file",
});

function contactRoutes(app: App): void {
  app.post("/import/contacts/preview", async (c) => {
    const body = await readBody(c, contactsPreview, LARGE_BODY);
    const done = dryRun(c.var.account, (tx) => importContacts(tx, body));
    return c.json({
      create: done.created,
      update: done.updated,
      skip: done.skipped,
      repeats_in_file: done.repeated,
      bad_emails: done.bad_emails,
      new_companies: done.new_companies,
      named_by_phone: done.named_by_phone,
      renamed: done.renamed,
    } satisfies PreviewContactsReply);
  });

  app.post("/import/contacts", async (c) => {
    const body = await readBody(c, contactsImport, LARGE_BODY);
    const { request_id, batch_id, custom_name, extra_tags, is_first, ...rows } = body;
    if (is_first && !replyTo(c.var.account, request_id)) await keepSnapshot(c.var.account);
    const batch = { id: batch_id ?? randomUUID(), name: `imported · ${custom_name}` };
    const tags = [batch.name, ...extra_tags];
    const reply = c.var.account.write((tx) =>
      runOnce(tx, request_id, (): ImportContactsReply => {
        const done = withUndo(tx, batch, (tx) => importContacts(tx, { ...rows, tags }));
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

function companyRoutes(app: App): void {
  app.post("/import/companies/preview", async (c) => {
    const body = await readBody(c, companiesImport, LARGE_BODY);
    const done = dryRun(c.var.account, (tx) => importCompanies(tx, body));
    return c.json({
      create: done.created,
      update: done.updated,
      skip: done.skipped,
      repeats_in_file: done.repeated,
      addresses: done.addresses,
      sample: sample(body.rows, ["name", "industry", "city"]),
      left_out: done.left_out,
    } satisfies PreviewEntityReply);
  });

  app.post("/import/companies", async (c) => {
    const body = await readBody(c, companiesImport, LARGE_BODY);
    const reply = c.var.account.write((tx) =>
      runOnce(tx, body.request_id, (): ImportEntityReply => {
        const { created, updated, skipped, left_out } = withUndo(tx, batchOf(body), (tx) =>
          importCompanies(tx, body),
        );
        return { created, updated, skipped, left_out };
      }),
    );
    return c.json(reply);
  });
}

function dealRoutes(app: App): void {
  app.post("/import/deals/preview", async (c) => {
    const body = await readBody(c, dealsImport, LARGE_BODY);
    const { created, known, skipped, ...counts } = dryRun(c.var.account, (tx) =>
      importDeals(tx, body),
    );
    return c.json({
      create: created,
      ...(known > 0 ? { update: known } : {}),
      skip: skipped,
      ...counts,
      sample: sample(body.rows, ["title", "value", "stage", "contact", "contact_email", "company"]),
    } satisfies PreviewEntityReply);
  });

  app.post("/import/deals", async (c) => {
    const body = await readBody(c, dealsImport, LARGE_BODY);
    const reply = c.var.account.write((tx) =>
      runOnce(tx, body.request_id, (): ImportEntityReply => {
        const { created, known, skipped, left_out } = withUndo(tx, batchOf(body), (tx) =>
          importDeals(tx, body),
        );
        return { created, updated: known, skipped, left_out };
      }),
    );
    return c.json(reply);
  });
}

const SAMPLE_ROWS = 3;

function sample<Row extends object>(rows: Row[], columns: (keyof Row & string)[]) {
  return rows
    .slice(0, SAMPLE_ROWS)
    .map((row) =>
      Object.fromEntries(
        columns.flatMap((name) => (row[name] ? [[name, String(row[name]).slice(0, 200)]] : [])),
      ),
    );
}
