/**
 * Filled cells replace the values of a company with the same name, but notes are added, and an existing address is kept
 * or completed.
 */
import type { AddressFields } from "../../domain/api/records.ts";
import { COMPANY_FIELDS } from "../../domain/fields/companies.ts";
import { foldText } from "../../domain/text.ts";
import {
  companyAddresses,
  companySearch,
  createCompany,
  updateCompany,
} from "../companies/companies.ts";
import { noteFound } from "../core/records/undo.ts";
import type { Tx } from "../core/store/account.ts";
import { withoutEvents } from "../core/store/acting.ts";
import { addressWriter } from "./addresses.ts";
import { cellReader, customFieldReader, dayFirstColumns } from "./cells.ts";
import type { CompaniesImport } from "./fields.ts";
import { findCompany, leftOutWarning, noteWriter, tagWriter, withoutEmpty } from "./shared.ts";

export interface ImportedCompanies {
  created: number;
  updated: number;
  /** Rows without a name. */
  skipped: number;
  repeated: number;
  addresses: number;
  left_out: string[];
}

type CompanyRow = CompaniesImport["rows"][number];

const SECOND = ["street_2", "city_2", "province_2", "postal_code_2"] as const;

/**
 * "Address 2" continues the street. If the file has a "City 2", too, these two are another address, which goes into the
 * notes.
 */
function withSecondLines(rows: CompanyRow[]): CompanyRow[] {
  const isOtherAddress = rows.some((row) => row.city_2);
  const join = (separator: string, ...texts: (string | null)[]) =>
    texts.filter(Boolean).join(separator) || null;
  return rows.map((row) =>
    isOtherAddress
      ? { ...row, notes: join("\n", row.notes, join(", ", ...SECOND.map((key) => row[key]))) }
      : // Some files have the house number in a column of its own.
        {
          ...row,
          street: join(/\d/.test(row.street ?? "") ? ", " : " ", row.street, row.street_2),
        },
  );
}

/** Most files have only one column for the city, which belongs to the street beside it, too. */
function addressOf(row: CompanyRow): AddressFields {
  const nearby: Partial<CompanyRow> = row.street || row.postal_code ? row : {};
  return {
    street: row.street,
    city: row.address_city ?? nearby.city ?? null,
    province: row.province ?? nearby.state ?? null,
    postal_code: row.postal_code,
    country: row.address_country ?? nearby.country ?? null,
  };
}

export function importCompanies(
  txWithEvents: Tx,
  { rows, is_day_first }: CompaniesImport,
): ImportedCompanies {
  const tx = withoutEvents(txWithEvents);
  const dayFirst = dayFirstColumns(rows, is_day_first);
  const cells = cellReader(COMPANY_FIELDS, dayFirst);
  const fields = customFieldReader(tx, "company", dayFirst);
  const noteWrites = noteWriter(tx, "companies", updateCompany);
  const tagWrites = tagWriter(tx, "companies");
  const addressWrites = addressWriter(tx, companyAddresses, companySearch);
  const importedIds = new Set<string>();
  const createdIds = new Set<string>();
  const counts = { created: 0, updated: 0, skipped: 0, repeated: 0, addresses: 0 };

  const named = withSecondLines(rows).filter(({ name }) => name);
  counts.skipped = rows.length - named.length;
  for (const group of Map.groupBy(named, ({ name }) => foldText(name)).values()) {
    const name = group[0]?.name ?? "";
    let id = findCompany(tx, name);
    const shouldNoteReplaced = fields.shouldNoteReplaced(id, group);
    for (const row of group) {
      counts[!id ? "created" : importedIds.has(id) ? "repeated" : "updated"]++;
      const { name: _name, ...values } = cells.valuesOf(row);
      const patch = {
        ...withoutEmpty(values),
        custom_fields: fields.validValues(row.custom_fields),
      };
      if (id) {
        const { notes, ...changes } = patch;
        updateCompany(tx, id, changes);
        if (notes) noteWrites.add(id, [notes]);
      } else {
        id = createCompany(tx, { name, ...patch }).id;
        createdIds.add(id);
      }
      importedIds.add(id);
      tagWrites.add(id, ["imported", ...row.tags]);

      const result = addressWrites.add(id, addressOf(row), { onlyFirst: true });
      if (result === "added") counts.addresses++;
    }
    if (id && shouldNoteReplaced) noteWrites.add(id, fields.replacedRows(id, group));
  }
  noteWrites.apply();
  tagWrites.apply(createdIds);
  addressWrites.apply();
  noteFound(tx, "companies", importedIds.difference(createdIds));
  const unknownFields = leftOutWarning("These custom fields no longer exist", fields.unknownKeys);
  return { ...counts, left_out: [...unknownFields, ...cells.warnings(), ...fields.warnings()] };
}
