import { addressTable, type Migration, recordTable } from "../core/store/migrations.ts";
import { goesWith, type Tables } from "../core/store/tables.ts";

export const companyMigrations: Migration[] = [
  {
    name: "companies:1",
    writtenAt: "2026-12-31",
    run: `
      ${recordTable(
        "companies",
        `name TEXT NOT NULL,
         industry TEXT,
         website TEXT,
         city TEXT,
         state TEXT,
         country TEXT,
         notes TEXT,
         searchable_text TEXT NOT NULL DEFAULT '',
         searchable_details TEXT NOT NULL DEFAULT ''`,
      )}
      CREATE INDEX companies_name ON companies (searchable_text);
      -- The order in which companies are listed.
      CREATE INDEX companies_listed ON companies (user_id, name COLLATE NOCASE) WHERE deleted_at IS NULL;
      CREATE INDEX companies_deleted ON companies (deleted_at) WHERE deleted_at IS NOT NULL;

      ${addressTable("company")}

      ${recordTable("company_tags", "company_id TEXT NOT NULL, tag_id TEXT NOT NULL")}
      CREATE INDEX company_tags_company ON company_tags (company_id, tag_id);
      CREATE INDEX company_tags_tag ON company_tags (tag_id, company_id) WHERE deleted_at IS NULL;
    `,
  },
  {
    name: "companies:2",
    writtenAt: "2026-12-31T19:10",
    run: `
      -- These contain all columns that lists need, so that they are read from the indexes alone.
      DROP INDEX company_tags_company;
      CREATE INDEX company_tags_company ON company_tags (company_id, tag_id, deleted_at);
      CREATE INDEX companies_named ON companies (id, name, deleted_at);
    `,
  },
  {
    name: "companies:listed",
    writtenAt: "2027-01-01T10:06",
    run: `
      DROP INDEX companies_listed;
      CREATE INDEX companies_listed ON companies (user_id, searchable_text) WHERE deleted_at IS NULL;
    `,
  },
];

export const companyTables: Tables = {
  companies: { clients: {}, reset: "emptied", backup: "replaced", purged: true, links: {} },
  company_addresses: {
    clients: {},
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: {
      company_id: goesWith("companies", {
        once: ["street", "city", "province", "postal_code", "country"],
      }),
    },
  },
  company_tags: {
    clients: { update: ["deleted_at"] },
    reset: "emptied",
    backup: "replaced",
    purged: true,
    links: { company_id: goesWith("companies", { once: ["tag_id"] }), tag_id: goesWith("tags") },
  },
};
