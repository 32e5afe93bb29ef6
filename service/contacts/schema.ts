import { CONSENT_CHANNELS } from "../../domain/api/contacts.ts";
import { CONTACT_FIELDS } from "../../domain/fields/contacts.ts";
import { foldText } from "../../domain/text.ts";
import { columnValues } from "../core/records/request-schemas.ts";
import { addressTable, type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, outlives, type Tables } from "../core/store/tables.ts";
import { oneOf } from "../core/store/values.ts";
import { dropDoubledCodes, noteExtensions, readNumbers } from "./numbers.ts";

export const contactMigrations: Migration[] = [
  {
    name: "contacts:1",
    writtenAt: "2026-12-31",
    run: `
      ${recordTable(
        "contacts",
        `first_name TEXT NOT NULL DEFAULT '',
         last_name TEXT,
         email TEXT,
         phone TEXT,
         phone_secondary TEXT,
         primary_phone TEXT,
         preferred_twilio_number_id TEXT,
         company_id TEXT,
         position TEXT,
         city TEXT,
         source TEXT,
         notes TEXT,
         avatar_color TEXT,
         ilvy_briefing TEXT,
         status_id TEXT,
         searchable_text TEXT NOT NULL DEFAULT '',
         searchable_details TEXT NOT NULL DEFAULT '',
         phone_digits TEXT,
         phone_secondary_digits TEXT,
         last_contacted_at TEXT`,
      )}
      CREATE INDEX contacts_created ON contacts (user_id, deleted_at, created_at);
      -- The order in which contacts are listed.
      CREATE INDEX contacts_name ON contacts
        (user_id, first_name COLLATE NOCASE, last_name COLLATE NOCASE) WHERE deleted_at IS NULL;
      -- Contains all columns that a search reads.
      CREATE INDEX contacts_search ON contacts
        (searchable_text, searchable_details, phone_digits, phone_secondary_digits) WHERE deleted_at IS NULL;
      -- Counts and filters are read from these alone.
      CREATE INDEX contacts_company ON contacts (company_id) WHERE deleted_at IS NULL;
      CREATE INDEX contacts_status ON contacts (status_id) WHERE deleted_at IS NULL;
      CREATE INDEX contacts_email ON contacts (lower(email)) WHERE deleted_at IS NULL;
      CREATE INDEX contacts_deleted ON contacts (deleted_at) WHERE deleted_at IS NOT NULL;

      ${addressTable("contact")}

      ${recordTable("contact_tags", "contact_id TEXT NOT NULL, tag_id TEXT NOT NULL")}
      CREATE INDEX contact_tags_contact ON contact_tags (contact_id, tag_id, deleted_at);
      -- Counts and finds what carries a tag without reading the links.
      CREATE INDEX contact_tags_tag ON contact_tags (tag_id, contact_id) WHERE deleted_at IS NULL;

      ${recordTable(
        "contact_statuses",
        "name TEXT NOT NULL, color TEXT, position INTEGER NOT NULL DEFAULT 0, is_default INTEGER NOT NULL DEFAULT 0",
      )}

      ${recordTable(
        "contact_consents",
        `contact_id TEXT NOT NULL,
         channel TEXT NOT NULL,
         given_at TEXT NOT NULL,
         source TEXT NOT NULL,
         form_name TEXT,
         wording TEXT`,
      )}
      CREATE INDEX contact_consents_contact ON contact_consents (contact_id, channel);
    `,
  },
  {
    name: "contacts:2",
    writtenAt: "2026-12-31T19:10",
    run: `
      -- For lists of other records, which show only the names.
      CREATE INDEX contacts_named ON contacts (id, first_name, last_name, deleted_at);
    `,
  },
  {
    name: "contacts:searched-cities",
    writtenAt: "2026-12-31T22:56",
    run(db) {
      const cities = db.all<{ place: number; city: string; details: string }>(
        `SELECT rowid AS place, city, searchable_details AS details FROM contacts WHERE city > ''`,
      );
      for (const { place, city, details } of cities) {
        const found = `${details} ${foldText(city)}`.trim();
        db.run("UPDATE contacts SET searchable_details = ? WHERE rowid = ?", found, place);
      }
    },
  },
  {
    name: "contacts:listed",
    writtenAt: "2027-01-01T10:06",
    run: `
      -- The order in which contacts are listed: Élodie comes before Zoe.
      DROP INDEX contacts_name;
      CREATE INDEX contacts_listed ON contacts (user_id, searchable_text) WHERE deleted_at IS NULL;
    `,
  },
  {
    name: "contacts:numbers-at-home",
    writtenAt: "2027-01-01T10:09",
    run: readNumbers,
  },
  {
    name: "contacts:listed-with-ids",
    writtenAt: "2027-01-01T13:35",
    run: `
      -- For searches by contact in other records, such as invoices.
      DROP INDEX contacts_listed;
      CREATE INDEX contacts_listed ON contacts (user_id, searchable_text, id) WHERE deleted_at IS NULL;
    `,
  },
  {
    name: "contacts:addresses",
    writtenAt: "2027-01-01T13:47",
    run: `
      -- Contains all columns that the search for duplicates needs.
      DROP INDEX contacts_email;
      CREATE INDEX contacts_email ON contacts (lower(email), email, deleted_at) WHERE deleted_at IS NULL;
    `,
  },
  { name: "contacts:doubled-codes", writtenAt: "2027-01-01T18:47", run: dropDoubledCodes },
  { name: "contacts:extensions", writtenAt: "2027-01-01T18:55", run: noteExtensions },
  { name: "contacts:doubled-landlines", writtenAt: "2027-01-02T00:25", run: dropDoubledCodes },
  { name: "contacts:words-beside-numbers", writtenAt: "2027-01-02T00:25", run: noteExtensions },
];

export const contactTables: Tables = {
  // Never purged, because that would search all contacts and recipients of campaigns for each of these few rows.
  contact_statuses: {
    clients: {},
    reset: "kept",
    backup: "replaced",
    purged: false,
    links: {},
    same: ["name"],
  },
  contacts: {
    clients: { update: ["last_contacted_at"] },
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: {
      company_id: outlives("companies"),
      status_id: outlives("contact_statuses"),
      preferred_twilio_number_id: outlives("twilio_numbers"),
    },
    values: columnValues(CONTACT_FIELDS),
    countryMoved: readNumbers,
  },
  contact_addresses: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: {
      contact_id: goesWith("contacts", {
        once: ["street", "city", "province", "postal_code", "country"],
      }),
    },
  },
  contact_tags: {
    clients: { update: ["deleted_at"] },
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { contact_id: goesWith("contacts", { once: ["tag_id"] }), tag_id: goesWith("tags") },
  },
  contact_consents: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { contact_id: goesWith("contacts", { once: ["channel"] }) },
    values: { channel: oneOf(CONSENT_CHANNELS) },
  },
};
