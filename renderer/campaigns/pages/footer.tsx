import { ListFooter } from "../../records/list/page-frame.tsx";
import { countOf } from "../../ui/counts.ts";
import type { useCampaigns } from "./use-campaigns.ts";

interface CampaignsFooterProps {
  noun: string;
  list: ReturnType<typeof useCampaigns>;
}

export const CampaignsFooter = ({ noun, list }: CampaignsFooterProps) => (
  <ListFooter
    label={
      <>
        {list.hasMore && "The first "}
        {countOf(list.rows.length, noun)}
        {list.hasMore && (
          <button
            type="button"
            disabled={list.isLoadingMore}
            onClick={list.loadMore}
            className="ml-3 font-medium text-ink underline underline-offset-4 disabled:opacity-40"
          >
            {list.isLoadingMore ? "Loading…" : "Load more"}
          </button>
        )}
      </>
    }
  />
);
