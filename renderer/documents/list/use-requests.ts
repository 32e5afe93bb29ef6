import type { SigningStatus } from "../../../domain/api/documents.ts";
import { apiClient } from "../../api/client.ts";
import { useKeptRef } from "../../records/list/kept-state.ts";
import { appendPage, refreshFirstPage, useNextPage } from "../../records/list/more.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";

const PAGE_SIZE = 50;
/** The service returns no more documents at once. */
const MAX_LIMIT = 200;

/** If `status` is null, loads all documents. */
export function useRequests(status: SigningStatus | null) {
  const list = apiClient.documents.requests.list;
  const filter = status ? { status } : {};
  /** When the user comes back to the page, the list is as long as before. */
  const loaded = useKeptRef("loaded", PAGE_SIZE);
  const waiting = useLoad(() => list({ status: "sent", limit: 0 }), []);
  const load = useLoad(
    () => list({ ...filter, limit: Math.min(loaded.current, MAX_LIMIT) }),
    [status],
    {
      join(fresh, shown) {
        const requests = refreshFirstPage(fresh.requests, shown.requests, fresh.has_more);
        return { ...fresh, requests, has_more: requests.length < fresh.total };
      },
    },
  );
  useReturn(() => {
    waiting.reload();
    load.reload();
  });
  const reply = load.state === "loaded" ? load.value : null;

  const more = useNextPage(load, async (shown) => {
    const next = await list({ ...filter, limit: PAGE_SIZE, offset: shown.requests.length });
    return (now) => {
      if (now !== shown) return now;
      const requests = appendPage(now.requests, next.requests);
      loaded.current = requests.length;
      return { ...next, requests };
    };
  });

  return {
    rows: reply?.requests ?? [],
    hasMore: reply?.has_more ?? false,
    loading: load.state === "loading",
    error: load.state === "loading" ? null : (load.error ?? null),
    reload: load.reload,
    ...more,
    waiting: (waiting.state === "loaded" && waiting.value.total) || undefined,
  };
}
