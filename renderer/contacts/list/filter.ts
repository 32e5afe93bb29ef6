/** The filter of the contacts page, and how it is read from saved views and addresses. */
import type { FilterCondition, RecordFilter } from "../../records/filter/model.ts";
import type { ViewFilter } from "../../records/list/saved-views.ts";

export interface ContactFilter extends RecordFilter {
  query: string;
  /** Without it, contacts with any tag and with none are shown. */
  tagName?: string;
}

export const contactFilter = {
  read: ({ query, tagName, conditions }: ViewFilter): ContactFilter => ({
    query,
    ...(tagName && { tagName }),
    ...(conditions && { conditions }),
  }),
  fromRoute: (query: URLSearchParams) => ({ tagName: query.get("tag") ?? undefined }),
  textOf: ({ query, tagName, conditions = [] }: ContactFilter) =>
    JSON.stringify({ query, tagName, conditions }),
};

export const isFiltered = ({ query, tagName, conditions }: ContactFilter): boolean =>
  query.trim() !== "" || tagName !== undefined || conditions !== undefined;

/** Returns the condition for links to the contacts of one status. "none" means contacts without a status. */
export function statusCondition(status: string): FilterCondition {
  const condition = { id: "status-link", fieldKey: "status_name" };
  return status === "none"
    ? { ...condition, operator: "empty", value: "" }
    : { ...condition, operator: "eq", value: status };
}
