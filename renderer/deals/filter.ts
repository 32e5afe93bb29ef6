/** The filter of the deals page, and how it is read from saved views and addresses. */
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

type ClosedFlags = Pick<Deal, "is_won" | "is_lost">;

export const DEAL_STATUSES = {
  all: { label: "All", matches: () => true },
  open: { label: "Open", matches: isOpen },
  won: { label: "Won", matches: ({ is_won }: ClosedFlags) => is_won === 1 },
  lost: { label: "Lost", matches: ({ is_lost }: ClosedFlags) => is_lost === 1 },
  hot: { label: "Hot", matches: isHot },
};
export type DealStatus = keyof typeof DEAL_STATUSES;

export const countDeals = (status: DealStatus, stages: readonly StageFigures[]): number =>
  status === "hot"
    ? sumOf(stages, "hot")
    : sumOf(stages.filter(DEAL_STATUSES[status].matches), "count");

const isStatus = (text: string | undefined): text is DealStatus =>
  text !== undefined && Object.hasOwn(DEAL_STATUSES, text);

export const dealFilter = {
  read: ({ query, status, conditions }: ViewFilter): DealFilter => ({
    query,
    status: isStatus(status) ? status : "all",
    ...(conditions && { conditions }),
  }),
  /** The home screen links to these two. */
  fromRoute(query: URLSearchParams): Partial<DealFilter> {
    const status = query.get("status");
    return status === "open" || status === "won" ? { status } : {};
  },
  textOf: ({ query, status, conditions = [] }: DealFilter) =>
    JSON.stringify({ query, status, conditions }),
};

export const isFiltered = ({ query, status, conditions }: DealFilter): boolean =>
  query.trim() !== "" || status !== "all" || conditions !== undefined;

export function dealMatcher({ query, status }: DealFilter): (deal: Deal) => boolean {
  const matchesText = searchFor(query);
  return (deal) =>
    DEAL_STATUSES[status].matches(deal) &&
    matchesText([deal.title, deal.contact_name, deal.company_name]);
}
