/** A list of campaigns that comes a page at a time. */
import type { CampaignQuery } from "../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../api/client.ts";
import { joined, useMore } from "../../records/list/more.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";

export function useCampaigns(query: CampaignQuery) {
  const { list } = apiClient.campaigns;
  const load = useLoad(() => list(query), [JSON.stringify(query)], { keep: true });
  useReturn(load.reload);
  const more = useMore(load, async (shown) => {
    const next = await list({ ...query, offset: shown.next_offset ?? undefined });
    return (now) =>
      now === shown ? { ...next, campaigns: joined(now.campaigns, next.campaigns) } : now;
  });
  const value = load.state === "there" ? load.value : null;
  return {
    rows: value?.campaigns ?? [],
    /** Undefined until they are there. */
    counts: value?.status_counts,
    hasMore: value?.has_more ?? false,
    loading: load.state === "loading",
    error: load.state === "loading" ? null : (load.error ?? null),
    reload: load.reload,
    ...more,
  };
}
