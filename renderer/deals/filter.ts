/** By what the deals are narrowed, and how a saved view and the route keep it. */
import type { Deal } from "../../domain/api/deals.ts";
import { isHot, type StageFigures, sumOf } from "../../domain/deal-figures.ts";
import type { RecordFilter } from "../records/filter/model.ts";
import type { ViewFilter } from "../records/list/saved-views.ts";
import { isOpen } from "../records/pipelines.ts";
import { searchFor } from "../ui/search.ts";

export interface DealFilter extends RecordFilter {
  query: string;
  status: DealStatus;
}

type Ended = Pick<Deal, "is_won" | "is_lost">;

export const DEAL_STATUSES = {
  all: { label: "All", has: () => true },
  open: { label: "Open", has: isOpen },
  won: { label: "Won", has: ({ is_won }: Ended) => is_won === 1 },
  lost: { label: "Lost", has: ({ is_lost }: Ended) => is_lost === 1 },
  hot: { label: "Hot", has: isHot },
};
export type DealStatus = keyof typeof DEAL_STATUSES;

export const countOf = (status: DealStatus, stages: readonly StageFigures[]): number =>
  status === "hot"
    ? sumOf(stages, "hot")
    : sumOf(stages.filter(DEAL_STATUSES[status].has), "count");

const isStatus = (text: string | undefined): text is DealStatus =>
  text !== undefined && Object.hasOwn(DEAL_STATUSES, text);

export const dealFilter = {
  read: ({ query, status, conditions }: ViewFilter): DealFilter => ({
    query,
    status: isStatus(status) ? status : "all",
    ...(conditions && { conditions }),
  }),
  /** Links from the home screen name these two. */
  fromRoute(query: URLSearchParams): Partial<DealFilter> {
    const status = query.get("status");
    return status === "open" || status === "won" ? { status } : {};
  },
  textOf: ({ query, status, conditions = [] }: DealFilter) =>
    JSON.stringify({ query, status, conditions }),
};

export const isFiltered = ({ query, status, conditions }: DealFilter): boolean =>
  query.trim() !== "" || status !== "all" || conditions !== undefined;

/** Title, contact and company are searched; the status narrows too. */
export function dealMatcher({ query, status }: DealFilter): (deal: Deal) => boolean {
  const isSought = searchFor(query);
  return (deal) =>
    DEAL_STATUSES[status].has(deal) && isSought([deal.title, deal.contact_name, deal.company_name]);
}
