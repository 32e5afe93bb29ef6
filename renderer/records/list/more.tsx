/**
 * Lists that are loaded page by page:
 *
 *   const more = useNextPage(load, async ({ rows }) => {
 *     const next = await ask(rows.length);
 *     return (now) => ({ ...now, rows: joined(now.rows, next) });
 *   });
 *
 * Pass `refreshFirstPage` to `useLoad` as `join`, to keep the further pages when the list is reloaded.
 */
import { useState } from "react";
import { toast } from "sonner";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import type { Load } from "../../ui/use-load.ts";

export interface More {
  loadMore: () => Promise<void>;
  isLoadingMore: boolean;
}

/** `ask` loads the next page, and returns a function that adds it to the value shown by then. */
export function useNextPage<Value>(
  load: Load<Value>,
  ask: (shown: Value) => Promise<(now: Value) => Value>,
  failed = "Could not load more.",
): More {
  const [isLoadingMore, setLoadingMore] = useState(false);
  async function loadMore() {
    if (load.state !== "loaded" || isLoadingMore) return;
    setLoadingMore(true);
    try {
      load.change(await ask(load.value));
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, failed));
    }
    setLoadingMore(false);
  }
  return { loadMore, isLoadingMore };
}

/** Appends rows. A row that is in both lists is taken from the first one. */
export function appendPage<Row extends { id: string }>(
  first: readonly Row[],
  others: readonly Row[],
) {
  const known = new Set(first.map(({ id }) => id));
  return [...first, ...others.filter(({ id }) => !known.has(id))];
}

/** Replaces the first page, and keeps the further ones, so that the user stays where they have scrolled to. */
export function refreshFirstPage<Row extends { id: string }>(
  first: readonly Row[],
  shown: readonly Row[],
  hasMore: boolean,
): Row[] {
  const end = shown.findIndex(({ id }) => id === first.at(-1)?.id);
  return appendPage(first, hasMore && end >= 0 ? shown.slice(end + 1) : []);
}

interface RestOfListProps {
  shown: number;
  total: number;
  more: More;
}

/** Shown below a list without a footer, while there are more rows. */
export const RestOfList = ({ shown, total, more }: RestOfListProps) =>
  shown < total && (
    <p className="py-3 text-center text-muted text-small">
      {shown.toLocaleString()} of {total.toLocaleString()}
      <MoreButton of={more} />
    </p>
  );

/** Not `disabled` while loading: the button would lose the focus, and the next press of Enter would do nothing. */
export const MoreButton = ({ of, label = "Load more" }: { of: More; label?: string }) => (
  <button
    type="button"
    aria-disabled={of.isLoadingMore}
    onClick={of.loadMore}
    className="ml-3 font-medium text-ink underline underline-offset-4 aria-disabled:opacity-40"
  >
    {of.isLoadingMore ? "Loading…" : label}
  </button>
);
