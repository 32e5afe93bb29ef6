/** The documents that were sent, a page at a time, and how many of them wait. */
import { useState } from "react";
import { toast } from "sonner";
import type { SigningStatus } from "../../../domain/api/documents.ts";
import { apiClient } from "../../api/client.ts";
import { useKeptRef } from "../../records/list/kept-state.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useLoad } from "../../ui/use-load.ts";

const PAGE = 50;
/** The service tells no more at once. */
const MOST = 200;

/** `status` is null for all of them. */
export function useRequests(status: SigningStatus | null) {
  const ask = apiClient.documents.requests.list;
  const filter = status ? { status } : {};
  /** Whoever comes back to the list finds as much of it as before. */
  const loaded = useKeptRef("loaded", PAGE);
  const [isLoadingMore, setLoadingMore] = useState(false);
  const waiting = useLoad(() => ask({ status: "sent", limit: MOST }), []);
  const load = useLoad(() => ask({ ...filter, limit: Math.min(loaded.current, MOST) }), [status]);
  const answer = load.state === "there" ? load.value : null;

  async function loadMore() {
    if (load.state !== "there") return;
    const { requests: before } = load.value;
    setLoadingMore(true);
    try {
      const more = await ask({ ...filter, limit: PAGE, offset: before.length });
      const known = new Set(before.map(({ id }) => id));
      const requests = [...before, ...more.requests.filter(({ id }) => !known.has(id))];
      loaded.current = requests.length;
      load.change(() => ({ requests, has_more: more.has_more }));
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not load more."));
    }
    setLoadingMore(false);
  }

  return {
    rows: answer?.requests ?? [],
    hasMore: answer?.has_more ?? false,
    loading: load.state === "loading",
    error: load.state === "loading" ? null : (load.error ?? null),
    reload: load.reload,
    loadMore,
    isLoadingMore,
    waiting: waiting.state === "there" ? waitingWords(waiting.value) : undefined,
  };
}

const waitingWords = (waiting: { requests: unknown[]; has_more: boolean }) =>
  waiting.has_more ? `${waiting.requests.length}+` : waiting.requests.length || undefined;
