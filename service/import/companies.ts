/**
 * Imported companies: found by name, or made. Filled cells replace what is there, but for notes, which are joined, and an
 * address that is there stays.
 */
import { COMPANY_FIELDS } from "../../domain/fields/companies.ts";
import {
  companyAddresses,
  companySearch,
  createCompany,
  updateCompany,
} from "../companies/companies.ts";
import { addressesOf } from "../ground/records/addresses.ts";
import { noteFound } from "../ground/records/batches.ts";
import type { Tx } from "../ground/store/account.ts";
import { withoutEvents } from "../ground/store/acting.ts";
import { cellBook, dayFirstIn, fieldBook } from "./cells.ts";
import type { CompaniesImport } from "./fields.ts";
import {
  addressBook,
  companyNamed,
  filled,
  leftOut,
  placeOf,
  tagBook,
  withNotes,
} from "./parts.ts";

export interface ImportedCompanies {
  created: number;
  updated: number;
  /** Rows without a name. */
  skipped: number;
  repeated: number;
  addresses: number;
  left_out: string[];
}

const NOTES = "SELECT notes FROM companies WHERE id = ?";

export function importCompanies(
  loud: Tx,
  { rows, is_day_first }: CompaniesImport,
): ImportedCompanies {
  const tx = withoutEvents(loud);
  const dayFirst = dayFirstIn(rows, is_day_first);
  const cells = cellBook(COMPANY_FIELDS, dayFirst);
  const fields = fieldBook(tx, "company", dayFirst);
  const tagged = tagBook(tx, "companies");
  const placed = addressBook(tx, companyAddresses, companySearch);
  const touched = new Set<string>();
  const made = new Set<string>();
  const counts = { created: 0, updated: 0, skipped: 0, repeated: 0, addresses: 0 };

  for (const row of rows) {
    const { name, tags, custom_fields } = row;
    if (!name) {
      counts.skipped++;
      continue;
    }
    const known = companyNamed(tx, name);
    counts[known ? (touched.has(known) ? "repeated" : "updated") : "created"]++;

    const { name: _name, ...own } = cells.valuesOf(row);
    const patch = {
      ...filled(own),
      custom_fields: fields.fitting(custom_fields),
    };
    const before = known && tx.get<{ notes: string | null }>(NOTES, known);
    const { id } = before
      ? updateCompany(tx, known, withNotes(before, patch))
      : createCompany(tx, { name, ...patch });
    touched.add(id);
    if (!known) made.add(id);
    tagged.add(id, ["imported", ...tags]);

    const address = {
      street: row.street,
      city: row.address_city,
      province: row.province,
      postal_code: row.postal_code,
      country: row.address_country,
    };
    if (placeOf(address) && addressesOf(tx, companyAddresses, id).length === 0) {
      placed.add(id, address);
      counts.addresses++;
    }
  }
  tagged.apply(made);
  placed.apply();
  noteFound(tx, "companies", touched.difference(made));
  const gone = leftOut("These custom fields no longer exist", fields.gone);
  return { ...counts, left_out: [...gone, ...cells.misfits(), ...fields.misfits()] };
}
