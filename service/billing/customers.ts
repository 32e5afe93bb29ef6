/** Whom a document bills, and what is kept of how they are billed. */
import { cityLine } from "../../domain/countries.ts";
import { contactName } from "../../domain/rows/sql.ts";
import type { Db } from "../ground/store/sqlite.ts";
import type { BilledTo, Customer } from "./rows.ts";

export interface Billed extends Customer {
  /** Where their papers go. */
  email: string | null;
  is_tax_exempt: boolean;
}

interface Found {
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

/** As they are at present; nothing where they were deleted, or nobody is named. */
export function customerOf(db: Db, { contact_id, company_id }: BilledTo): Billed | undefined {
  const found = contact_id
    ? db.get<Found>(CONTACT, contact_id)
    : company_id
      ? db.get<Found>(COMPANY, company_id)
      : undefined;
  if (!found) return undefined;
  const { street, country } = found;
  const address = [street, cityLine(found, country), country].filter(Boolean).join("\n");
  return {
    name: found.name ?? "",
    address: found.billing_address ?? (address || null),
    tax_id: found.tax_id,
    email: found.billing_email ?? found.email,
    is_tax_exempt: found.is_tax_exempt === 1,
  };
}

/** What papers say of them. */
export const printed = (customer: Customer | undefined): Customer => ({
  name: customer?.name ?? "",
  address: customer?.address ?? null,
  tax_id: customer?.tax_id ?? null,
});

const found = (owner: "contact" | "company", table: string, name: string, email: string) => `
  SELECT ${name} AS name, ${email} AS email, a.street, a.city, a.province, a.postal_code, a.country,
    p.billing_email, p.billing_address, p.tax_id, p.is_tax_exempt
  FROM ${table} r
  LEFT JOIN ${owner}_addresses a ON a.${owner}_id = r.id AND a.deleted_at IS NULL
  LEFT JOIN billing_profiles p ON p.${owner}_id = r.id AND p.deleted_at IS NULL
  WHERE r.id = ? AND r.deleted_at IS NULL
  ORDER BY a.is_primary DESC, a.created_at LIMIT 1`;

const CONTACT = found(
  "contact",
  "contacts",
  `coalesce(nullif(${contactName("r")}, ''), r.email, r.phone)`,
  "r.email",
);
const COMPANY = found("company", "companies", "r.name", "NULL");
