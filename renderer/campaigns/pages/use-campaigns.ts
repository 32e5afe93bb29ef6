/** A list of campaigns that comes a page at a time. */
import { useState } from "react";
import { toast } from "sonner";
import type { CampaignQuery } from "../../../domain/api/campaigns/campaigns.ts";
import { apiClient } from "../../api/client.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useLoad } from "../../ui/use-load.ts";

export function useCampaigns(query: CampaignQuery) {
  const of = JSON.stringify(query);
  const load = useLoad(async () => ({ ...(await apiClient.campaigns.list(query)), of }), [of], {
    keep: true,
  });
  const [isLoadingMore, setLoadingMore] = useState(false);
  const value = load.state === "there" ? load.value : null;

  async function loadMore() {
    if (!value || load.state !== "there") return;
    setLoadingMore(true);
    try {
      const more = await apiClient.campaigns.list({
        ...query,
        offset: value.next_offset ?? undefined,
      });
      const known = new Set(value.campaigns.map(({ id }) => id));
      const campaigns = [...value.campaigns, ...more.campaigns.filter(({ id }) => !known.has(id))];
      load.change((now) => (now.of === value.of ? { ...now, ...more, campaigns } : now));
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not load more campaigns."));
    }
    setLoadingMore(false);
  }

  return {
    rows: value?.campaigns ?? [],
    hasMore: value?.has_more ?? false,
    loading: load.state === "loading",
    error: load.state === "loading" ? null : (load.error ?? null),
    reload: load.reload,
    loadMore,
    isLoadingMore,
  };
}
