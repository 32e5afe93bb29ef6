/** Finds the customer of a document, with their billing details. */
import { cityLine } from "../../domain/countries.ts";
import { contactName } from "../../domain/rows/sql.ts";
import { accountCountry } from "../core/settings/country.ts";
import type { Db } from "../core/store/sqlite.ts";
import type { BilledTo, Customer } from "./rows.ts";

export interface BilledCustomer extends Customer {
  /** The address for invoices and quotes. */
  email: string | null;
  is_tax_exempt: boolean;
}

interface CustomerRow {
  name: string | null;
  email: string | null;
  street: string | null;
  city: string | null;
  province: string | null;
  postal_code: string | null;
  country: string | null;
  billing_email: string | null;
  billing_address: string | null;
  tax_id: string | null;
  is_tax_exempt: 0 | 1 | null;
}

/** Returns the customer's present details, or nothing if the customer was deleted or isn't set. */
export function customerOf(
  db: Db,
  { contact_id, company_id }: BilledTo,
): BilledCustomer | undefined {
  const row = contact_id
    ? db.get<CustomerRow>(SELECT_CONTACT, contact_id)
    : company_id
      ? db.get<CustomerRow>(SELECT_COMPANY, company_id)
      : undefined;
  if (!row) return undefined;
  const { street, country } = row;
  // Lists of newsletter services have only the province, which is no address.
  const isAddress = street || row.city || row.postal_code;
  // Customers without a country, such as imported ones, are mostly from the shop's own.
  const city = isAddress ? cityLine(row, country || accountCountry(db)) : "";
  const address = [street, city, country].filter(Boolean).join("\n");
  return {
    name: row.name ?? "",
    address: row.billing_address ?? (address || null),
    tax_id: row.tax_id,
    email: row.billing_email ?? row.email,
    is_tax_exempt: row.is_tax_exempt === 1,
  };
}

/** Returns the details that are printed on documents. */
export const printedCustomer = (customer: Customer | undefined): Customer => ({
  name: customer?.name ?? "",
  address: customer?.address ?? null,
  tax_id: customer?.tax_id ?? null,
});

const customerQuery = (
  owner: "contact" | "company",
  table: string,
  name: string,
  email: string,
) => `
  SELECT ${name} AS name, ${email} AS email, a.street, a.city, a.province, a.postal_code, a.country,
    p.billing_email, p.billing_address, p.tax_id, p.is_tax_exempt
  FROM ${table} r
  LEFT JOIN ${owner}_addresses a ON a.${owner}_id = r.id AND a.deleted_at IS NULL
  LEFT JOIN billing_profiles p ON p.${owner}_id = r.id AND p.deleted_at IS NULL
  WHERE r.id = ? AND r.deleted_at IS NULL
  ORDER BY a.is_primary DESC, a.created_at LIMIT 1`;

const SELECT_CONTACT = customerQuery(
  "contact",
  "contacts",
  `coalesce(nullif(${contactName("r")}, ''), r.email, r.phone)`,
  "r.email",
);
const SELECT_COMPANY = customerQuery("company", "companies", "r.name", "NULL");
