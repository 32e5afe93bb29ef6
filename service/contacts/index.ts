/** The endpoints of contacts. */
import { z } from "zod";
import {
  CONSENT_CHANNELS,
  type ConsentReply,
  type ContactDetailReply,
  type ContactRecord,
  type ContactReply,
  type ContactsReply,
  type DuplicateGroupsReply,
  type MergeReply,
} from "../../domain/api/contacts.ts";
import { contactName } from "../../domain/rows/sql.ts";
import type { App, Area } from "../core/area.ts";
import { count, readBody, readQuery, text } from "../core/http/read.ts";
import { addressRoutes } from "../core/records/addresses.ts";
import { recycleRoutes } from "../core/records/routes.ts";
import { customFieldValuesOf } from "../tags/custom-values.ts";
import { updateContacts } from "./bulk.ts";
import { clearConsent, consentOf, recordConsent } from "./consent.ts";
import {
  CONTACT_COLUMNS,
  contactAddresses,
  contactKind,
  createContact,
  loadContact,
  updateContact,
} from "./contacts.ts";
import { duplicateGroups } from "./duplicates.ts";
import { bulkUpdate, consent, contactPatch, merge, newContact } from "./fields.ts";
import { mergeContacts } from "./merge.ts";
import { contactPhotoRoutes } from "./photos.ts";
import { contactMigrations, contactTables } from "./schema.ts";

export const contacts: Area = {
  migrations: contactMigrations,
  tables: contactTables,
  routes(app) {
    recycleRoutes(app, contactKind, {
      name: `coalesce(nullif(${contactName("contacts")}, ''), email, phone, 'Unnamed')`,
      detail: "coalesce(email, phone)",
      order: "searchable_text",
    });
    listRoutes(app);
    contactRoutes(app);
    consentRoutes(app);
    contactPhotoRoutes(app);
    addressRoutes(app, contactAddresses);
  },
};

function listRoutes(app: App): void {
  app.get("/contacts", (c) => {
    const { company, limit } = readQuery(
      c,
      z.object({ company: text(100).optional(), limit: count(1_000, 100) }),
    );
    const contacts = c.var.account.all<ContactRecord>(
      `SELECT ${CONTACT_COLUMNS.join(", ")} FROM contacts
       WHERE deleted_at IS NULL ${company ? "AND company_id = ?" : ""}
       ORDER BY searchable_text LIMIT ?`,
      ...(company ? [company] : []),
      limit,
    );
    return c.json({ contacts } satisfies ContactsReply);
  });

  app.post("/contacts/bulk-update", async (c) => {
    const { ids, ...change } = await readBody(c, bulkUpdate);
    return c.json(await updateContacts(c.var.account, ids, change));
  });

  app.get("/contacts/duplicate-groups", (c) =>
    c.json({ groups: duplicateGroups(c.var.account) } satisfies DuplicateGroupsReply),
  );

  app.post("/contacts/merge", async (c) => {
    const body = await readBody(c, merge);
    const merged = await mergeContacts(c.var.account, body);
    return c.json({ merged } satisfies MergeReply);
  });
}

function contactRoutes(app: App): void {
  app.post("/contacts", async (c) => {
    const fields = await readBody(c, newContact);
    const { account } = c.var;
    const { id } = account.write((tx) => createContact(tx, fields));
    return c.json({ contact: loadContact(account, id) } satisfies ContactReply, 201);
  });

  app.get("/contacts/:id", (c) => {
    const { account } = c.var;
    const id = c.req.param("id");
    const contact = {
      ...loadContact(account, id),
      custom_fields: customFieldValuesOf(account, id),
    };
    return c.json({ contact } satisfies ContactDetailReply);
  });

  app.patch("/contacts/:id", async (c) => {
    const { before, ...patch } = await readBody(c, contactPatch);
    const { account } = c.var;
    const { id } = account.write((tx) => updateContact(tx, c.req.param("id"), patch, before));
    return c.json({ contact: loadContact(account, id) } satisfies ContactReply);
  });
}

function consentRoutes(app: App): void {
  const path = "/contacts/:id/consent";

  app.get(path, (c) =>
    c.json({ consent: consentOf(c.var.account, c.req.param("id")) } satisfies ConsentReply),
  );

  app.put(path, async (c) => {
    const { channel, wording, given_at } = await readBody(c, consent);
    const record = { given_at, source: "user", ...(wording ? { wording } : {}) } as const;
    const map = c.var.account.write((tx) => recordConsent(tx, c.req.param("id"), channel, record));
    return c.json({ consent: map } satisfies ConsentReply);
  });

  app.delete(path, (c) => {
    const { channel } = readQuery(c, z.object({ channel: z.enum(CONSENT_CHANNELS) }));
    const map = c.var.account.write((tx) => clearConsent(tx, c.req.param("id"), channel));
    return c.json({ consent: map } satisfies ConsentReply);
  });
}
