import type { CampaignQuery } from "../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../api/client.ts";
import { appendPage, refreshFirstPage, useNextPage } from "../../records/list/more.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";

export function useCampaigns(query: CampaignQuery) {
  const { list } = apiClient.campaigns;
  const key = JSON.stringify(query);
  const load = useLoad(async () => ({ ...(await list(query)), key }), [key], {
    keep: true,
    join(fresh, shown) {
      if (shown.key !== key) return fresh;
      const campaigns = refreshFirstPage(fresh.campaigns, shown.campaigns, fresh.has_more);
      const { next_offset, has_more } = campaigns.length > fresh.campaigns.length ? shown : fresh;
      return { ...fresh, campaigns, next_offset, has_more };
    },
  });
  useReturn(load.reload);
  const more = useNextPage(load, async (shown) => {
    const next = await list({ ...query, offset: shown.next_offset ?? undefined });
    return (now) =>
      now === shown ? { ...next, key, campaigns: appendPage(now.campaigns, next.campaigns) } : now;
  });
  const value = load.state === "loaded" ? load.value : null;
  return {
    rows: value?.campaigns ?? [],
    /** Undefined while the campaigns load. */
    counts: value?.status_counts,
    hasMore: value?.has_more ?? false,
    loading: load.state === "loading",
    error: load.state === "loading" ? null : (load.error ?? null),
    reload: load.reload,
    ...more,
  };
}
