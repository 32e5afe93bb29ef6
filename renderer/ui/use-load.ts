/**
 * Loads what a page or card shows:
 *
 *   const contact = useLoad(() => apiClient.contacts.get(id), [id]);
 *   if (contact.state === "loading") …   if (contact.state === "failed") … contact.error, contact.reload()
 *
 * It loads again when a dependency changes, and ignores late replies. It can also cancel a long list:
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
      refreshing: boolean;
      /** Why the last reload failed. The older value is still shown. */
      error?: string;
      /** Changes the value at once, until the next load. */
      change: (change: (value: T) => T) => void;
    }
);

interface LoadOptions<T> {
  /** Shows the last value at once when the page opens again: `lastOfSession()`. */
  last?: { value?: T };
  /** Shows the old value until the new one is loaded, as a list does while the user types. */
  keep?: boolean;
  /** Combines the new value with the shown one, to keep further pages of a list. */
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
    const setIfCurrent = (next: (old: Outcome<T>) => Outcome<T>) => {
      if (!signal.aborted) setOutcome(next);
    };
    setIfCurrent((old) => {
      if (old.state === "loading") return old;
      return old.state === "loaded" && keepValue
        ? { ...old, refreshing: true }
        : { state: "loading" };
    });
    try {
      const { load, join } = latest.current;
      const fresh = await load(signal);
      if (last && !signal.aborted) last.value = fresh;
      setIfCurrent((old) => {
        const value = join && old.state === "loaded" ? join(fresh, old.value) : fresh;
        return { state: "loaded", value, refreshing: false };
      });
    } catch (failure) {
      const error = cleanErrorMessage(failure);
      setIfCurrent((old) =>
        old.state === "loaded" ? { ...old, refreshing: false, error } : { state: "failed", error },
      );
    }
  }, []);

  // A layout effect sends the request before the browser draws the loading state.
  useLayoutEffect(() => {
    // Wait, so that components with nothing to show yet load first.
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
