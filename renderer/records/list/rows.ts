/** The rows of a list page: those kept from before at once, then always fresh ones, and only the latest answer. */
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { neededUntil } from "../../../bridge/client.ts";
import { type CachedKind, listCache } from "../../api/list-cache.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { usePoll } from "../../ui/use-poll.ts";
import { useReturn } from "../../ui/use-return.ts";
import { useFormer } from "./kept-state.ts";

interface RowsOptions<Row> {
  kind: CachedKind;
  /** What the rows depend on; each has rows of its own in the cache. */
  request: object;
  ask: () => Promise<Row[]>;
  /**
   * Asks for the rows in sight, where all take long. They show until there is a whole list; fewer than `inSight` are one.
   * Without it, as where the page narrows or sorts the rows itself, those from before show until then.
   */
  askFirst?: (inSight: number) => Promise<Row[]>;
  inSight?: number;
  /** Somebody is typing: wait for further keys. */
  isTyping?: boolean;
  /** How often to look for what colleagues have changed, where it isn't enough when the user comes back. */
  everyMs?: number;
}

export interface Rows<Row> {
  rows: readonly Row[];
  /** There hasn't been any answer yet. */
  loading: boolean;
  /** There are only the first rows yet. */
  isStart: boolean;
  /** Those for the present request are on their way; meanwhile the ones before them stay. */
  refreshing: boolean;
  /** Why the present request failed. The rows from before stay. */
  error: string | null;
  reload: () => void;
  /** Shows a change at once, until the next answer. */
  change: (change: (rows: readonly Row[]) => readonly Row[]) => void;
}

const TYPING_PAUSE = 200;
/** More than the highest window shows. */
const IN_SIGHT = 60;
const NONE: never[] = [];

interface Shown<Row> {
  /** The request that found them; null while there are at most the first ones. */
  key: string | null;
  rows: readonly Row[];
}

export function useRows<Row>(options: RowsOptions<Row>): Rows<Row> {
  const { kind, request, ask, isTyping, inSight = IN_SIGHT } = options;
  const key = JSON.stringify(request);
  const [formerKey] = useState(key);
  // Who comes back wants to stand where they were.
  const isFormer = Boolean(useFormer<number>("scrolled")) && key === formerKey;
  const askFirst = isFormer ? undefined : options.askFirst;
  const kept = (): Shown<Row> | null => {
    const rows = listCache.getCached<readonly Row[]>(kind, key);
    return rows && { key, rows };
  };
  const [shown, setShown] = useState(() => kept() ?? { key: null, rows: [] });
  const [failure, setFailure] = useState<{ key: string; reason: string } | null>(null);
  const hasRows = shown.key === key;
  const latest = useRef({ ask, askFirst, key, hasRows });
  // A list that is whole stays so while it is read anew.
  latest.current = { ask, askFirst: hasRows ? undefined : askFirst, key, hasRows };
  const run = useRef<AbortController>(null);

  const load = useCallback(async () => {
    // A long list that nobody waits for any more would hold up the next one.
    run.current?.abort();
    run.current = new AbortController();
    const { signal } = run.current;
    const { ask, askFirst, key, hasRows } = latest.current;
    // The note of a failure stays above rows until there is an answer, because they would move each time it comes and goes.
    if (!hasRows) setFailure(null);
    async function askAll() {
      // Should they fail, the whole list says why.
      const first =
        askFirst && (await neededUntil(signal, () => askFirst(inSight)).catch(() => undefined));
      if (first && first.length < inSight) return first;
      if (first && !signal.aborted) setShown({ key: null, rows: first });
      return neededUntil(signal, ask);
    }
    try {
      const rows = await listCache.fetch(kind, key, askAll);
      if (signal.aborted) return;
      setShown({ key, rows });
      setFailure(null);
    } catch (failure) {
      if (signal.aborted) return;
      console.error(failure);
      setFailure({ key, reason: cleanErrorMessage(failure) });
    }
  }, [kind, inSight]);

  // Asked for before the browser draws what stands there meanwhile.
  useLayoutEffect(() => {
    run.current?.abort();
    const known = kept();
    if (known) setShown(known);
    if (!isTyping && !known) return void load();
    // Where rows from before show already, fresh ones let somebody who goes on typing pass.
    const timer = setTimeout(load, TYPING_PAUSE);
    return () => clearTimeout(timer);
    // `isTyping` belongs to the request.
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
  const isStart = shown.key === null;
  const rows = isStart && !askFirst ? NONE : shown.rows;
  const loading = isStart && rows.length === 0;
  return { rows, loading, isStart, refreshing, error, reload: load, change };
}
