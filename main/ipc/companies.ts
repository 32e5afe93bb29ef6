/** Companies: their lists, and each with its people. */
import { type Company, type CompanyDetail, companies } from "../../bridge/contract/companies.ts";
import type { JsonText } from "../../bridge/frame.ts";
import {
  COMPANY_COLUMNS,
  type CompanyRecord,
  type CompanyReply,
} from "../../domain/api/companies.ts";
import type { DeletionReply } from "../../domain/api/records.ts";
import { foldText } from "../../domain/text.ts";
import { cloudDb } from "../account/cloud-db.ts";
import type { SqlValue } from "../account/cloud-query.ts";
import { workerApi } from "../account/worker-api.ts";
import { type Endpoint, serve } from "./endpoint.ts";
import { given } from "./given.ts";
import { bulkDeleteInChunks } from "./records/bulk-delete.ts";
import { addressesText, columnsOf, fieldValuesText, jsonRow, tagsJson } from "./records/sql.ts";

const RECORD = columnsOf("o", COMPANY_COLUMNS);

const SHARED = {
  tags: tagsJson("company", "o.id"),
  custom_field_values: fieldValuesText("company", "o.id"),
};

const ROW: Record<keyof Company, string> = {
  ...RECORD,
  ...SHARED,
  contact_count: `(SELECT count(*) FROM contacts c
    WHERE c.company_id = o.id AND c.deleted_at IS NULL)`,
  deal_count: "(SELECT count(*) FROM deals d WHERE d.company_id = o.id AND d.deleted_at IS NULL)",
  revenue_cents: `coalesce((SELECT sum(d.value_cents) FROM deals d
    JOIN deal_stages s ON s.id = d.stage_id AND s.is_won = 1
    WHERE d.company_id = o.id AND d.deleted_at IS NULL), 0)`,
  last_activity_at: `(SELECT a.occurred_at FROM activity a
    WHERE a.entity_type = 'company' AND a.entity_id = o.id ORDER BY a.occurred_at DESC LIMIT 1)`,
  address_search: `coalesce((SELECT group_concat(
      concat_ws(' ', a.street, a.city, a.province, a.postal_code, a.country), ' ')
    FROM company_addresses a WHERE a.company_id = o.id AND a.deleted_at IS NULL), '')`,
  addresses_json: addressesText("company", "o.id"),
};

const PERSON = columnsOf("c", [
  "id",
  "first_name",
  "last_name",
  "email",
  "phone",
  "avatar_color",
  "last_contacted_at",
]) satisfies Partial<Record<keyof CompanyDetail["contacts"][number], string>>;

const DETAIL: Record<keyof CompanyDetail, string> = {
  ...RECORD,
  ...SHARED,
  contacts: `json((SELECT json_group_array(${jsonRow(PERSON)} ORDER BY c.first_name COLLATE NOCASE)
    FROM contacts c WHERE c.company_id = o.id AND c.deleted_at IS NULL))`,
};

async function listCompanies(condition = "1", args: SqlValue[] = [], limit = -1) {
  return cloudDb.rawJson<Company[]>(
    `SELECT ${jsonRow(ROW)} FROM companies o
     WHERE o.user_id = ? AND o.deleted_at IS NULL AND ${condition}
     ORDER BY o.name COLLATE NOCASE LIMIT ?`,
    [await cloudDb.getUserId(), ...args, limit],
  );
}

async function searchCompanies(text: string): Promise<Company[] | JsonText<Company[]>> {
  const phrase = foldText(text.trim());
  if (!phrase) return [];
  const found = "(instr(o.searchable_text, ?) > 0 OR instr(o.searchable_details, ?) > 0)";
  return listCompanies(found, [phrase, phrase], 25);
}

async function readCompany<Row>(id: string, fields: Record<string, string>): Promise<Row | null> {
  const [row] = await cloudDb.raw<{ company: string }>(
    `SELECT ${jsonRow(fields)} AS company FROM companies o
     WHERE o.user_id = ? AND o.deleted_at IS NULL AND o.id = ?`,
    [await cloudDb.getUserId(), id],
  );
  return row ? JSON.parse(row.company) : null;
}

const companyPath = (id: string) => `/companies/${encodeURIComponent(id)}`;

export function registerCompaniesHandlers(endpoint: Endpoint): void {
  serve(endpoint, companies, {
    list: () => listCompanies(),
    withTags: () => listCompanies(),
    pickerList: () =>
      cloudDb.select<Company>("companies", {
        columns: "id, name, city",
        orderBy: "name COLLATE NOCASE",
        limit: 50_000,
      }),
    search: searchCompanies,
    get: (id) => readCompany<CompanyDetail>(id, DETAIL),
    create: async (fields) =>
      (await workerApi<CompanyReply>("/companies", { method: "POST", body: fields })).company,
    async update(id, patch) {
      const body = given(patch);
      if (Object.keys(body).length > 0) await workerApi(companyPath(id), { method: "PATCH", body });
      return readCompany<CompanyRecord>(id, RECORD);
    },
    async delete(id) {
      await workerApi(companyPath(id), { method: "DELETE" });
    },
    bulkDelete: (ids) =>
      bulkDeleteInChunks(ids, (chunk) =>
        workerApi<DeletionReply>("/companies", { method: "DELETE", body: { ids: chunk } }),
      ),
  });
}
