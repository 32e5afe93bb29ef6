/** Loads the rows of a list page. Shows cached rows at once, then loads fresh ones, and ignores late replies. */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { neededUntil } from "../../../bridge/client.ts";
import { type CachedKind, listCache } from "../../api/list-cache.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { usePoll } from "../../ui/use-poll.ts";
import { useReturn } from "../../ui/use-return.ts";
import { useReturnedState } from "./kept-state.ts";

interface RowsOptions<Row> {
  kind: CachedKind;
  /** What the rows depend on. The cache has separate rows for each request. */
  request: object;
  loadAll: () => Promise<Row[]>;
  /**
   * Loads the first `visibleCount` rows, which are shown while a long list is loading. If there are fewer, the list is
   * complete. Leave it out if the page filters or sorts the rows itself: the old rows are shown meanwhile.
   */
  loadFirst?: (visibleCount: number) => Promise<Row[]>;
  visibleCount?: number;
  /** The user is typing: wait for more keys. */
  isTyping?: boolean;
  /** Milliseconds between reloads, if reloading when the user comes back isn't enough. */
  everyMs?: number;
}

export interface Rows<Row> {
  rows: readonly Row[];
  /** Nothing is loaded yet. */
  loading: boolean;
  /** Only the first rows are loaded. */
  isPartial: boolean;
  /** The rows shown belong to an earlier request, and the new ones are loading. */
  refreshing: boolean;
  /** Why the current request failed. The old rows stay. */
  error: string | null;
  reload: () => void;
  /** Changes the rows at once, until the next load. */
  change: (change: (rows: readonly Row[]) => readonly Row[]) => void;
}

const TYPING_PAUSE_MS = 200;
/** More rows than the largest window shows. */
const MAX_VISIBLE = 60;
const NONE: never[] = [];

interface Shown<Row> {
  /** The request of these rows, or null if only the first rows are loaded. */
  key: string | null;
  rows: readonly Row[];
}

export function useRows<Row>(options: RowsOptions<Row>): Rows<Row> {
  const { kind, request, loadAll, isTyping, visibleCount = MAX_VISIBLE } = options;
  const key = JSON.stringify(request);
  const [formerKey] = useState(key);
  // A user who comes back needs all rows to see the same place in the list.
  const isFormer = Boolean(useReturnedState<number>("scrolled")) && key === formerKey;
  const loadFirst = isFormer ? undefined : options.loadFirst;
  const cachedRows = (): Shown<Row> | null => {
    const rows = listCache.getCached<readonly Row[]>(kind, key);
    return rows && { key, rows };
  };
  const [shown, setShown] = useState(() => cachedRows() ?? { key: null, rows: [] });
  const [failure, setFailure] = useState<{ key: string; reason: string } | null>(null);
  const hasRows = shown.key === key;
  const latest = useRef({ loadAll, loadFirst, key, hasRows });
  // A complete list stays complete while it is reloaded.
  latest.current = { loadAll, loadFirst: hasRows ? undefined : loadFirst, key, hasRows };
  const run = useRef<AbortController>(null);

  const load = useCallback(async () => {
    // Cancel the last request: a long list that isn't needed any more would delay the new one.
    run.current?.abort();
    run.current = new AbortController();
    const { signal } = run.current;
    const { loadAll, loadFirst, key, hasRows } = latest.current;
    // Keep the error above the rows until there is a reply. Otherwise the rows would jump each time it disappears.
    if (!hasRows) setFailure(null);
    async function loadRows() {
      // Ignore an error here, because loading all rows will report it.
      const first =
        loadFirst &&
        (await neededUntil(signal, () => loadFirst(visibleCount)).catch(() => undefined));
      if (first && first.length < visibleCount) return first;
      if (first && !signal.aborted) setShown({ key: null, rows: first });
      return neededUntil(signal, loadAll);
    }
    try {
      const rows = await listCache.fetch(kind, key, loadRows);
      if (signal.aborted) return;
      setShown({ key, rows });
      setFailure(null);
    } catch (failure) {
      if (signal.aborted) return;
      console.error(failure);
      setFailure({ key, reason: cleanErrorMessage(failure) });
    }
  }, [kind, visibleCount]);

  // A layout effect sends the request before the browser draws the loading state.
  useLayoutEffect(() => {
    run.current?.abort();
    const cached = cachedRows();
    if (cached) setShown(cached);
    if (!isTyping && !cached) return void load();
    // If there are rows to show, wait: the user may type on.
    const timer = setTimeout(load, TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
    // `isTyping` changes only together with the request.
  }, [load, key]);

  useEffect(() => listCache.onInvalidate(kind, load), [kind, load]);
  useReturn(usePoll(load, options.everyMs));
  useEffect(() => () => run.current?.abort(), []);
  const change = useCallback<Rows<Row>["change"]>(
    (edit) => setShown((now) => ({ ...now, rows: edit(now.rows) })),
    [],
  );

  const error = failure?.key === key ? failure.reason : null;
  const refreshing = shown.key !== key && error === null;
  const isPartial = shown.key === null;
  const rows = isPartial && !loadFirst ? NONE : shown.rows;
  const loading = isPartial && rows.length === 0;
  return { rows, loading, isPartial, refreshing, error, reload: load, change };
}
