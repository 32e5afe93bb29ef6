import {
  type Company,
  type CompanyDetail,
  companies,
  type OfferedCompany,
} from "../../bridge/contract/companies.ts";
import type { JsonText } from "../../bridge/json-text.ts";
import type { CompanyReply } from "../../domain/api/companies.ts";
import type { DeletionReply } from "../../domain/api/records.ts";
import { COMPANY_ROWS } from "../../domain/rows/companies.ts";
import { columnsOf, jsonRow, pickFields, type Rows } from "../../domain/rows/sql.ts";
import { foldText } from "../../domain/text.ts";
import { cloudDb } from "../account/cloud-db.ts";
import type { SqlValue } from "../account/cloud-query.ts";
import { workerApi } from "../account/worker-api.ts";
import { definedFields } from "./defined-fields.ts";
import { type Endpoint, serve } from "./endpoint.ts";
import { bulkDeleteInChunks } from "./records/bulk-delete.ts";
import { bestMatches } from "./records/pick.ts";
import { listRows, readRow } from "./records/read.ts";

const PERSON = columnsOf("c", [
  "id",
  "first_name",
  "last_name",
  "email",
  "phone",
  "avatar_color",
  "last_contacted_at",
]) satisfies Record<keyof CompanyDetail["contacts"][number], string>;

const DETAIL: Rows<CompanyDetail> = {
  ...COMPANY_ROWS,
  fields: {
    ...COMPANY_ROWS.fields,
    contacts: `json((SELECT json_group_array(${jsonRow(PERSON)} ORDER BY c.searchable_text)
      FROM contacts c WHERE c.company_id = o.id AND c.deleted_at IS NULL))`,
  },
};

const OFFERED: Rows<OfferedCompany> = {
  ...COMPANY_ROWS,
  fields: pickFields(COMPANY_ROWS.fields, ["id", "name", "city"]),
};

function listCompanies(condition = "1", args: SqlValue[] = [], limit = -1) {
  return listRows(COMPANY_ROWS, `${condition} ORDER BY o.searchable_text`, { args, limit });
}

async function searchCompanies(text: string): Promise<Company[] | JsonText<Company[]>> {
  const phrase = foldText(text.trim());
  if (!phrase) return [];
  const condition = "(instr(o.searchable_text, ?) > 0 OR instr(o.searchable_details, ?) > 0)";
  return listCompanies(condition, [phrase, phrase], 25);
}

export function registerCompaniesHandlers(endpoint: Endpoint): void {
  serve(endpoint, companies, {
    list: ({ limit } = {}) => listCompanies("1", [], limit),
    industries: async () =>
      cloudDb.raw(
        `SELECT nullif(industry, '') AS industry, count(*) AS count FROM companies
         WHERE user_id = ? AND deleted_at IS NULL GROUP BY 1 ORDER BY 2 DESC, 1`,
        [await cloudDb.getUserId()],
      ),
    withTags: () => listCompanies(),
    pick: (text = "") => bestMatches(OFFERED, { text }),
    pickerList: () =>
      cloudDb.select<Company>("companies", {
        columns: "id, name, city",
        orderBy: "searchable_text",
        limit: 50_000,
      }),
    search: searchCompanies,
    get: (id) => readRow(DETAIL, id),
    async update(id, patch, before) {
      const fields = definedFields(patch);
      if (Object.keys(fields).length === 0) return readRow(COMPANY_ROWS, id);
      const path = `/companies/${encodeURIComponent(id)}`;
      const request = { method: "PATCH", body: { ...fields, before } } as const;
      return (await workerApi<CompanyReply>(path, request)).company;
    },
    bulkDelete: (ids) =>
      bulkDeleteInChunks(ids, (chunk, deleted_at) =>
        workerApi<DeletionReply>("/companies", {
          method: "DELETE",
          body: { ids: chunk, deleted_at },
        }),
      ),
  });
}
