/** By what the list of contacts is narrowed, and how a saved view and the route keep it. */
import type { FilterCondition, RecordFilter } from "../../records/filter/model.ts";
import type { ViewFilter } from "../../records/list/saved-views.ts";

export interface ContactFilter extends RecordFilter {
  query: string;
  /** Every tag without one. */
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

/** What a link to the contacts of one status asks for; "none" means those without any. */
export function statusCondition(status: string): FilterCondition {
  const about = { id: "status-link", fieldKey: "status_name" };
  return status === "none"
    ? { ...about, operator: "empty", value: "" }
    : { ...about, operator: "eq", value: status };
}
