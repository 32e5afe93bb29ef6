import type { Company } from "../api/companies.ts";
import { COMPANY_FIELDS } from "../fields/companies.ts";
import { keysOf } from "../fields/table.ts";
import { addressesText, columnsOf, fieldValuesText, type Rows, tagsJson } from "./sql.ts";

export const COMPANY_ROWS: Rows<Company> = {
  table: "companies",
  as: "o",
  user: "o.user_id",
  fields: {
    ...columnsOf("o", ["id", "user_id", ...keysOf(COMPANY_FIELDS), "created_at", "updated_at"]),
    tags: tagsJson("company", "o.id"),
    custom_field_values: fieldValuesText("company", "o.id"),
    contact_count: `(SELECT count(*) FROM contacts c
      WHERE c.company_id = o.id AND c.deleted_at IS NULL)`,
    deal_count: "(SELECT count(*) FROM deals d WHERE d.company_id = o.id AND d.deleted_at IS NULL)",
    revenue_cents: `coalesce((SELECT sum(d.value_cents) FROM deals d
      WHERE d.company_id = o.id AND d.deleted_at IS NULL
        AND +d.stage_id IN (SELECT id FROM deal_stages WHERE is_won = 1)), 0)`,
    last_activity_at: `(SELECT a.occurred_at FROM activity a
      WHERE a.entity_type = 'company' AND a.entity_id = o.id ORDER BY a.occurred_at DESC LIMIT 1)`,
    address_search: `coalesce((SELECT group_concat(
        concat_ws(' ', a.street, a.city, a.province, a.postal_code, a.country), ' ')
      FROM company_addresses a WHERE a.company_id = o.id AND a.deleted_at IS NULL), '')`,
    addresses_json: addressesText("company", "o.id"),
  },
};
