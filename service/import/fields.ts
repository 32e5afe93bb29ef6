/** The schemas of import requests. */
import { z } from "zod";
import { unguardCell } from "../../domain/csv.ts";
import { COMPANY_FIELDS } from "../../domain/fields/companies.ts";
import { CONTACT_FIELDS } from "../../domain/fields/contacts.ts";
import { DEAL_FIELDS } from "../../domain/fields/deals.ts";
import { type FileTable, mapFields } from "../../domain/fields/table.ts";
import { IMPORT_MAX_ROWS, MAX_EXTRA_TAGS, maxImportLength } from "../../domain/import/contacts.ts";
import { text, unused } from "../core/http/read.ts";

/** A trimmed cell of the file, or null if it is empty. */
const cell = (longest: number) =>
  text(longest)
    .nullish()
    .transform((typed) => unguardCell(typed?.trim() ?? "") || null);
const contactCell = (key: string) => cell(maxImportLength(key));
const customFields = z.record(z.string().max(200), text().transform(unguardCell)).default({});
const tags = z.array(text(2_000).transform(unguardCell)).max(1_000).default([]);

const contactRow = z.object({
  ...mapFields(CONTACT_FIELDS, contactCell),
  first_name: contactCell("first_name").transform((name) => name ?? ""),
  company: contactCell("company"),
  status: contactCell("status"),
  opted_out: contactCell("opted_out"),
  tags,
  custom_fields: customFields,
  address: z
    .object({
      street: contactCell("addr_street"),
      city: contactCell("city"),
      province: contactCell("addr_province"),
      postal_code: contactCell("addr_postal"),
      country: contactCell("addr_country"),
    })
    .nullish()
    .transform((address) => address ?? null),
});

const ownCells = <T extends FileTable>(table: T) =>
  mapFields(table, (key) => cell(table[key]?.maxLength ?? 2_000));

const companyRow = z.object({
  ...ownCells(COMPANY_FIELDS),
  street: cell(500),
  street_2: cell(500),
  city_2: cell(200),
  province_2: cell(200),
  postal_code_2: cell(50),
  address_city: cell(200),
  province: cell(200),
  postal_code: cell(50),
  address_country: cell(200),
  tags,
  custom_fields: customFields,
});

const dealRow = z.object({
  ...ownCells(DEAL_FIELDS),
  value: cell(100),
  value_cents: cell(100),
  stage: cell(200),
  contact_email: cell(320),
  contact: cell(1_000),
  company: cell(500),
  tags,
  custom_fields: customFields,
});
export type DealRow = z.output<typeof dealRow>;

const rowsOf = <Row extends z.ZodType>(row: Row) =>
  z.array(row).max(IMPORT_MAX_ROWS, {
    error: () => `An import takes at most ${IMPORT_MAX_ROWS.toLocaleString("en")} rows.`,
  });

/** All requests of one import have the same id, by which the import can be undone. */
const batchId = z.uuid().optional();

export const contactsPreview = z.object({
  rows: rowsOf(contactRow),
  seen_companies: z.array(z.string()).optional(),
});

export const contactsImport = z.object({
  rows: rowsOf(contactRow),
  custom_name: text(200).trim().min(1, "is missing"),
  extra_tags: z.array(text(200)).max(MAX_EXTRA_TAGS).default([]),
  status: text(200).optional(),
  day_first: z.array(text(200)).max(1_000).optional(),
  companies_with_address: z.array(text()).max(IMPORT_MAX_ROWS).optional(),
  is_first: z.boolean().optional(),
  batch: unused,
  batch_id: batchId,
  request_id: text(100).optional(),
});

const entity = {
  batch_id: batchId,
  custom_name: text(200).optional(),
  /** Used if the column itself doesn't show whether the day comes before the month. */
  is_day_first: z.boolean().default(false),
  request_id: text(100).optional(),
};
export const companiesImport = z.object({ rows: rowsOf(companyRow), ...entity });
export type CompaniesImport = z.output<typeof companiesImport>;
export const dealsImport = z.object({ rows: rowsOf(dealRow), ...entity });
export type DealsImport = z.output<typeof dealsImport>;
