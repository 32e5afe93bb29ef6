import type { RecipientPage } from "../../../domain/api/campaigns/recipients.ts";
import { apiClient } from "../../api/client.ts";
import { appendPage, useNextPage } from "../../records/list/more.tsx";
import { useLoad } from "../../ui/use-load.ts";
import type { RecipientKey } from "./filters.ts";

const PAGE_SIZE = 500;

interface Loaded extends RecipientPage {
  filter: RecipientKey;
}

export function useRecipients(id: string, filter: RecipientKey, polls: number) {
  async function loadPage(offset: number): Promise<Loaded> {
    const status = filter === "all" ? null : filter;
    const reply = await apiClient.campaigns.recipients(id, status, { limit: PAGE_SIZE, offset });
    return { ...reply, filter };
  }
  const load = useLoad(() => loadPage(0), [id, filter, polls], {
    keep: true,
    join(fresh, shown) {
      if (shown.filter !== filter || shown.recipients.length <= PAGE_SIZE) return fresh;
      // Keeps the further pages, so that the list doesn't jump.
      const recipients = appendPage(fresh.recipients, shown.recipients);
      return { ...shown, total: fresh.total, recipients };
    },
  });
  const value = load.state === "loaded" && load.value.filter === filter ? load.value : null;
  const { loadMore } = useNextPage(load, async ({ next_offset }) => {
    const next = await loadPage(next_offset ?? 0);
    return (now) =>
      now.filter === filter
        ? { ...next, recipients: appendPage(now.recipients, next.recipients) }
        : now;
  });

  return {
    rows: value?.recipients ?? null,
    total: value?.total ?? 0,
    error: value || load.state === "loading" ? undefined : load.error,
    reload: load.reload,
    loadMore: () => value?.has_more && loadMore(),
  };
}
