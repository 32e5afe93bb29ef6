import type { Deal } from "../api/deals.ts";
import { DEAL_FIELDS } from "../fields/deals.ts";
import { keysOf } from "../fields/table.ts";
import {
  columnsOf,
  fieldValuesText,
  joinCompanyName,
  joinContactName,
  type Rows,
  tagsJson,
} from "./sql.ts";

/** Deals from backups of earlier versions have no `closed_at`. */
export const DEAL_CLOSED = "coalesce(d.closed_at, d.updated_at)";

export const DEAL_ROWS: Rows<Required<Deal>> = {
  table: "deals",
  as: "d",
  user: "+d.user_id",
  joins: `LEFT JOIN deal_stages s ON s.id = d.stage_id AND s.deleted_at IS NULL
    ${joinContactName("d.contact_id")} ${joinCompanyName("d.company_id")}`,
  fields: {
    ...columnsOf("d", ["id", ...keysOf(DEAL_FIELDS), "created_at", "updated_at"]),
    stage_name: "s.name",
    stage_color: "s.color",
    is_won: "coalesce(s.is_won, 0)",
    is_lost: "coalesce(s.is_lost, 0)",
    contact_name: "trim(c.first_name || ' ' || coalesce(c.last_name, ''))",
    company_name: "o.name",
    won_at: `CASE WHEN s.is_won = 1 THEN ${DEAL_CLOSED} END`,
    closed_at: `CASE WHEN s.is_won = 1 OR s.is_lost = 1 THEN ${DEAL_CLOSED} END`,
    tags: tagsJson("deal", "d.id"),
    custom_field_values: fieldValuesText("deal", "d.id"),
  },
};
