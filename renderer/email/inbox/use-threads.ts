import { useState } from "react";
import { toast } from "sonner";
import type { EmailThread } from "../../../bridge/contract/email.ts";
import type { ThreadsReply } from "../../../domain/api/email.ts";
import { apiClient } from "../../api/client.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { useDebounced } from "../../ui/use-debounced.ts";
import { useLoad } from "../../ui/use-load.ts";
import { isUnsent } from "./folders.ts";

interface Loaded extends ThreadsReply {
  /** The search and the mailbox to which the conversations belong. */
  key: string;
  hasOlderPages: boolean;
}

export interface Threads {
  state: "loading" | "failed" | "loaded";
  error?: string;
  all: EmailThread[];
  change: (edit: (threads: EmailThread[]) => EmailThread[]) => void;
  reload: () => void;
  /** Null if there are no older conversations. */
  loadOlder: (() => void) | null;
  isLoadingOlder: boolean;
}

export function useThreads(search: string, account: string): Threads {
  const key = `${search}|${account}`;
  const query = { search: search || undefined, account: account || undefined };
  const [isLoadingOlder, setLoadingOlder] = useState(false);
  const load = useLoad(
    async () => {
      try {
        return { ...(await apiClient.email.threads(query)), key, hasOlderPages: false };
      } catch (failure) {
        console.error("[inbox] load failed:", failure);
        throw failure;
      }
    },
    [key],
    { keep: true, join: withOlderPages },
  );
  const loaded = load.state === "loaded" ? load.value : null;
  const change = (edit: (loaded: Loaded) => Loaded) => load.state === "loaded" && load.change(edit);

  async function loadOlder(before: string) {
    setLoadingOlder(true);
    try {
      const { threads, next_before } = await apiClient.email.threads({ ...query, before });
      change((now) =>
        now.key === key && now.next_before === before
          ? {
              key,
              threads: mergeThreadPages(now.threads, threads),
              next_before,
              hasOlderPages: true,
            }
          : now,
      );
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, "Could not load older mail."));
    } finally {
      setLoadingOlder(false);
    }
  }

  // The results of the former search stay for a moment, so that the list doesn't flicker while the user types.
  const isOverdue = useDebounced(key) === key;
  const isCurrent = loaded?.key === key;
  const isLoading = load.state === "loading" || (load.state === "loaded" && load.refreshing);
  const before = loaded?.next_before;
  return {
    state:
      isCurrent || (loaded && isLoading && !isOverdue)
        ? "loaded"
        : isLoading
          ? "loading"
          : "failed",
    error: load.state === "loading" ? undefined : load.error,
    all: loaded?.threads ?? [],
    change: (edit) =>
      change((now) => {
        const threads = edit(now.threads);
        return threads === now.threads ? now : { ...now, threads };
      }),
    reload: load.reload,
    loadOlder: before && isCurrent && !isLoadingOlder ? () => loadOlder(before) : null,
    isLoadingOlder,
  };
}

/** Keeps the older pages, because the user may have scrolled to them. Unsent emails are all in the first page. */
function withOlderPages(fresh: Loaded, old: Loaded): Loaded {
  const { threads, next_before, key } = fresh;
  const lastId = threads.findLast((thread) => !isUnsent(thread))?.thread_id;
  const index = old.threads.findIndex(({ thread_id }) => thread_id === lastId);
  if (!next_before || !old.hasOlderPages || old.key !== key || index < 0) return fresh;
  const older = old.threads.slice(index + 1).filter((thread) => !isUnsent(thread));
  return { ...old, threads: mergeThreadPages(threads, older) };
}

/** Leaves out repeated conversations. The pages overlap if one has moved up meanwhile. */
function mergeThreadPages(threads: EmailThread[], older: readonly EmailThread[]): EmailThread[] {
  const known = new Set(threads.map(({ thread_id }) => thread_id));
  return [...threads, ...older.filter(({ thread_id }) => !known.has(thread_id))];
}
