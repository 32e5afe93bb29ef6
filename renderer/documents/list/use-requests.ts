/** The documents that were sent, a page at a time, and how many of them wait. */
import type { SigningStatus } from "../../../domain/api/documents.ts";
import { apiClient } from "../../api/client.ts";
import { useKeptRef } from "../../records/list/kept-state.ts";
import { joined, renewed, useMore } from "../../records/list/more.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { useReturn } from "../../ui/use-return.ts";

const PAGE = 50;
/** The service tells no more at once. */
const MOST = 200;

/** `status` is null for all of them. */
export function useRequests(status: SigningStatus | null) {
  const ask = apiClient.documents.requests.list;
  const filter = status ? { status } : {};
  /** Whoever comes back to the list finds as much of it as before. */
  const loaded = useKeptRef("loaded", PAGE);
  const waiting = useLoad(() => ask({ status: "sent", limit: 0 }), []);
  const load = useLoad(() => ask({ ...filter, limit: Math.min(loaded.current, MOST) }), [status], {
    join(fresh, shown) {
      const requests = renewed(fresh.requests, shown.requests, fresh.has_more);
      return { ...fresh, requests, has_more: requests.length < fresh.total };
    },
  });
  useReturn(() => {
    waiting.reload();
    load.reload();
  });
  const answer = load.state === "loaded" ? load.value : null;

  const more = useMore(load, async (shown) => {
    const next = await ask({ ...filter, limit: PAGE, offset: shown.requests.length });
    return (now) => {
      if (now !== shown) return now;
      const requests = joined(now.requests, next.requests);
      loaded.current = requests.length;
      return { ...next, requests };
    };
  });

  return {
    rows: answer?.requests ?? [],
    hasMore: answer?.has_more ?? false,
    loading: load.state === "loading",
    error: load.state === "loading" ? null : (load.error ?? null),
    reload: load.reload,
    ...more,
    waiting: (waiting.state === "loaded" && waiting.value.total) || undefined,
  };
}
