/** The rows of a list page: those kept from before at once, then always fresh ones, and only the latest answer. */
import { useCallback, useEffect, useRef, useState } from "react";
import { type CachedKind, listCache } from "../../api/list-cache.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

interface RowsOptions<Row> {
  kind: CachedKind;
  /** What the rows depend on; each has rows of its own in the cache. */
  request: object;
  ask: () => Promise<Row[]>;
  /** Somebody is typing: wait for further keys. */
  isTyping?: boolean;
}

export interface Rows<Row> {
  rows: readonly Row[];
  /** Nothing can be shown yet. */
  loading: boolean;
  /** Those for the present request are on their way; meanwhile the ones before them stay. */
  refreshing: boolean;
  /** Why the present request failed. The rows from before stay. */
  error: string | null;
  reload: () => void;
  /** Shows a change at once, until the next answer. */
  change: (change: (rows: readonly Row[]) => readonly Row[]) => void;
}

const TYPING_PAUSE = 200;
const NONE: never[] = [];

export function useRows<Row>({ kind, request, ask, isTyping }: RowsOptions<Row>): Rows<Row> {
  const key = JSON.stringify(request);
  const [rows, setRows] = useState<readonly Row[]>(
    () => listCache.getCached<Row[]>(kind, key) ?? NONE,
  );
  const [shownKey, setShownKey] = useState(() => (listCache.getCached(kind, key) ? key : null));
  const [failure, setFailure] = useState<{ key: string; reason: string } | null>(null);
  const latest = useRef({ ask, key });
  latest.current = { ask, key };
  const run = useRef(0);

  const load = useCallback(async () => {
    const mine = ++run.current;
    const { ask, key } = latest.current;
    const kept = listCache.getCached<Row[]>(kind, key);
    const show = (next: readonly Row[]) => {
      setRows(next);
      setShownKey(key);
    };
    if (kept) show(kept);
    setFailure(null);
    try {
      const fresh = await listCache.fetch(kind, key, ask);
      if (mine !== run.current) return;
      show(fresh);
    } catch (failure) {
      if (mine !== run.current) return;
      console.error(failure);
      setFailure({ key, reason: cleanErrorMessage(failure) });
    }
  }, [kind]);

  useEffect(() => {
    if (!isTyping) {
      void load();
      return;
    }
    const timer = setTimeout(load, TYPING_PAUSE);
    return () => clearTimeout(timer);
    // `isTyping` belongs to the request.
  }, [load, key]);

  useEffect(() => listCache.onInvalidate(kind, load), [kind, load]);
  useEffect(
    () => () => {
      run.current++;
    },
    [],
  );
  const error = failure?.key === key ? failure.reason : null;
  const isWaiting = shownKey !== key && error === null;
  return {
    rows,
    loading: isWaiting && shownKey === null,
    refreshing: isWaiting,
    error,
    reload: load,
    change: setRows,
  };
}
