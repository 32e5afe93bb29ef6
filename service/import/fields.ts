/** What requests of imports may hold. */
import { z } from "zod";
import { unguardCell } from "../../domain/csv.ts";
import {
  IMPORT_MAX_ROWS,
  longestImportField,
  MOST_EXTRA_TAGS,
} from "../../domain/import/contacts.ts";
import { text } from "../http/read.ts";

/** A cell of a file, trimmed; null when there is nothing in it. */
const cell = (longest: number) =>
  text(longest)
    .nullish()
    .transform((typed) => unguardCell(typed?.trim() ?? "") || null);
const contactCell = (key: string) => cell(longestImportField(key));
const customFields = z.record(z.string().max(200), text().transform(unguardCell)).default({});
const tags = z.array(text(2_000).transform(unguardCell)).max(1_000).default([]);

const contactRow = z.object({
  first_name: contactCell("first_name").transform((name) => name ?? ""),
  last_name: contactCell("last_name"),
  email: contactCell("email"),
  phone: contactCell("phone"),
  phone_secondary: contactCell("phone_secondary"),
  position: contactCell("position"),
  city: contactCell("city"),
  source: contactCell("source"),
  notes: contactCell("notes"),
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

const companyRow = z.object({
  name: cell(500),
  industry: cell(2_000),
  website: cell(2_000),
  city: cell(2_000),
  state: cell(2_000),
  country: cell(2_000),
  street: cell(500),
  address_city: cell(200),
  province: cell(200),
  postal_code: cell(50),
  address_country: cell(200),
  notes: cell(200_000),
  tags,
  custom_fields: customFields,
});
export type CompanyRow = z.output<typeof companyRow>;

const dealRow = z.object({
  title: cell(500),
  value: cell(100),
  value_cents: cell(100),
  stage: cell(200),
  contact_email: cell(320),
  company: cell(500),
  close_date: cell(100),
  notes: cell(200_000),
  custom_fields: customFields,
});
export type DealRow = z.output<typeof dealRow>;

const rowsOf = <Row extends z.ZodType>(row: Row) =>
  z
    .array(row)
    .max(IMPORT_MAX_ROWS, `An import takes at most ${IMPORT_MAX_ROWS.toLocaleString("en")} rows.`);

export const contactsPreview = z.object({
  rows: rowsOf(contactRow),
  seen_companies: z.array(z.string()).optional(),
});

export const contactsImport = z.object({
  rows: rowsOf(contactRow),
  custom_name: text(200).trim().min(1, "is missing"),
  extra_tags: z.array(text(200)).max(MOST_EXTRA_TAGS).default([]),
  status: text(200).optional(),
  is_first: z.boolean().optional(),
  request_id: text(100).optional(),
});

const entity = { custom_name: text(200).optional(), request_id: text(100).optional() };
export const companiesImport = z.object({ rows: rowsOf(companyRow), ...entity });
export const dealsImport = z.object({ rows: rowsOf(dealRow), ...entity });
