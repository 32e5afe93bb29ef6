/**
 * Loads what a page or card shows:
 *
 *   const contact = useLoad(() => apiClient.contacts.get(id), [id]);
 *   if (contact.state === "loading") …   if (contact.state === "failed") … contact.error, contact.reload()
 *
 * It loads again when a dependency changes, and drops answers that come too late. A long list needn't even come:
 *
 *   useLoad((unneeded) => neededUntil(unneeded, () => apiClient.contacts.list()), []);
 */
import { type DependencyList, useCallback, useLayoutEffect, useRef, useState } from "react";
import { cleanErrorMessage } from "./error-text.ts";

export type Load<T> = { reload: () => void } & (
  | { state: "loading" }
  | { state: "failed"; error: string }
  | {
      state: "loaded";
      value: T;
      /** A newer answer is on its way. */
      refreshing: boolean;
      /** Why the last reload failed, while the value before it still shows. */
      error?: string;
      /** Shows a change at once, until the next answer. */
      change: (change: (value: T) => T) => void;
    }
);

interface LoadOptions<T> {
  /** What came last shows at once when the page is opened again: `lastOfSession()`. */
  last?: { value?: T };
  /** Keep the old value while another is loaded for changed dependencies, as a list does while one types. */
  keep?: boolean;
  /** What stays of the value that shows once a newer one comes: of a list, the further pages. */
  join?: (fresh: T, shown: T) => T;
}

type Outcome<T> =
  | { state: "loading" }
  | { state: "failed"; error: string }
  | { state: "loaded"; value: T; refreshing: boolean; error?: string };

export function useLoad<T>(
  load: (unneeded: AbortSignal) => Promise<T>,
  dependencies: DependencyList,
  { keep = false, last, join }: LoadOptions<T> = {},
): Load<T> {
  const [outcome, setOutcome] = useState<Outcome<T>>(() =>
    last?.value ? { state: "loaded", value: last.value, refreshing: true } : { state: "loading" },
  );
  const latest = useRef({ load, join });
  latest.current = { load, join };
  const run = useRef<AbortController>(null);

  const start = useCallback(async (keepValue: boolean) => {
    run.current?.abort();
    run.current = new AbortController();
    const { signal } = run.current;
    const settle = (next: (old: Outcome<T>) => Outcome<T>) => {
      if (!signal.aborted) setOutcome(next);
    };
    settle((old) => {
      if (old.state === "loading") return old;
      return old.state === "loaded" && keepValue
        ? { ...old, refreshing: true }
        : { state: "loading" };
    });
    try {
      const { load, join } = latest.current;
      const fresh = await load(signal);
      if (last && !signal.aborted) last.value = fresh;
      settle((old) => {
        const value = join && old.state === "loaded" ? join(fresh, old.value) : fresh;
        return { state: "loaded", value, refreshing: false };
      });
    } catch (failure) {
      const error = cleanErrorMessage(failure);
      settle((old) =>
        old.state === "loaded" ? { ...old, refreshing: false, error } : { state: "failed", error },
      );
    }
  }, []);

  // The caller says what the load depends on. It is asked for before the browser draws what stands there meanwhile.
  useLayoutEffect(() => {
    // Where something shows already, it lets those pass that have nothing to show yet.
    const later = last?.value !== undefined && setTimeout(start, 0, true);
    if (!later) start(keep);
    return () => {
      if (later) clearTimeout(later);
      run.current?.abort();
    };
  }, dependencies);

  const reload = useCallback(() => void start(true), [start]);
  const change = useCallback(
    (edit: (value: T) => T) => {
      if (last?.value !== undefined) last.value = edit(last.value);
      setOutcome((old) => (old.state === "loaded" ? { ...old, value: edit(old.value) } : old));
    },
    [last],
  );
  return outcome.state === "loaded" ? { ...outcome, reload, change } : { ...outcome, reload };
}
