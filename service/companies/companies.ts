/** Creates and changes companies, for routes, imports and other areas. */
import type { Company, CompanyFields, CompanyRecord } from "../../domain/api/companies.ts";
import { COMPANY_FIELDS } from "../../domain/fields/companies.ts";
import { keysOf } from "../../domain/fields/table.ts";
import { COMPANY_ROWS } from "../../domain/rows/companies.ts";
import type { AddressOwner } from "../core/records/addresses.ts";
import { assertNoConflict, changesOf } from "../core/records/changes.ts";
import type { RecordKind } from "../core/records/lifecycle.ts";
import { readRecord } from "../core/records/read-record.ts";
import {
  isSearched,
  refreshSearch,
  type Searchable,
  searchColumns,
} from "../core/records/search.ts";
import { refuse } from "../core/refusal.ts";
import { insert, type Tx, update } from "../core/store/account.ts";
import { recordChange } from "../core/store/change.ts";
import type { Db } from "../core/store/sqlite.ts";
import { setCustomFieldValues } from "../tags/custom-values.ts";

/** The contacts, deals and tasks of a deleted company stay. They show no company until it is restored. */
export const companyKind: RecordKind = {
  entity: "company",
  table: "companies",
  describe: ({ name }: CompanyRecord) => ({ name }),
  deletedEvent: "company.deleted",
  restored: { event: "company.restored", read: companyById },
};

export const companySearch: Searchable = {
  table: "companies",
  names: ["name"],
  details: ["city", "state"],
  addresses: { table: "company_addresses", column: "company_id" },
};

export const companyAddresses: AddressOwner = {
  records: "companies",
  table: "company_addresses",
  column: "company_id",
  changed(tx, id) {
    refreshSearch(tx, companySearch, [id]);
    logCompany(tx, companyById(tx, id), "updated");
  },
};

const COLUMNS = [
  "id",
  "user_id",
  ...keysOf(COMPANY_FIELDS),
  "created_at",
  "updated_at",
] satisfies (keyof CompanyRecord)[];

function companyById(db: Db, id: string): CompanyRecord {
  const company = db.get<CompanyRecord>(
    `SELECT ${COLUMNS.join(", ")} FROM companies WHERE id = ? AND deleted_at IS NULL`,
    id,
  );
  if (!company) throw refuse("NOT_FOUND", "This company is no longer there.");
  return company;
}

/** Returns the company as screens show it. */
export function loadCompany(db: Db, id: string): Company {
  return readRecord(db, COMPANY_ROWS, id);
}

export function createCompany(
  tx: Tx,
  { custom_fields = {}, ...columns }: CompanyFields & { name: string },
): CompanyRecord {
  const id = insert(tx, "companies", { ...columns, ...searchColumns(companySearch, columns) });
  setCustomFieldValues(tx, "company", id, custom_fields);
  const company = companyById(tx, id);
  logCompany(tx, company, "created");
  return company;
}

export function updateCompany(
  tx: Tx,
  id: string,
  { custom_fields = {}, ...patch }: CompanyFields,
  startValues?: CompanyFields,
): CompanyRecord {
  const before = companyById(tx, id);
  if (startValues) assertNoConflict(loadCompany(tx, id), { custom_fields, ...patch }, startValues);
  const changes = changesOf(before, patch);
  const hasNewValues = setCustomFieldValues(tx, "company", id, custom_fields);
  if (!changes && !hasNewValues) return before;

  update(tx, "companies", id, { ...changes });
  if (changes && isSearched(companySearch, changes)) refreshSearch(tx, companySearch, [id]);
  const company = companyById(tx, id);
  logCompany(tx, company, "updated");
  return company;
}

function logCompany(tx: Tx, company: CompanyRecord, action: "created" | "updated"): void {
  recordChange(tx, {
    entity: "company",
    id: company.id,
    action,
    metadata: companyKind.describe({ ...company }),
    event: `company.${action}`,
    payload: { ...company },
  });
}
