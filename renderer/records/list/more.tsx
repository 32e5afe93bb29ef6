/**
 * Lists that come a page at a time:
 *
 *   const more = useMore(load, async ({ rows }) => {
 *     const next = await ask(rows.length);
 *     return (now) => ({ ...now, rows: joined(now.rows, next) });
 *   });
 *
 * Where such a list is read anew while it shows, `renewed` keeps its further pages, as `join` of `useLoad`.
 */
import { useState } from "react";
import { toast } from "sonner";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import type { Load } from "../../ui/use-load.ts";

export interface More {
  loadMore: () => Promise<void>;
  isLoadingMore: boolean;
}

/** `ask` answers how to add the next page to what shows by then. */
export function useMore<Value>(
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

/** What is in both stands once, as the first has it. */
export function joined<Row extends { id: string }>(first: readonly Row[], others: readonly Row[]) {
  const known = new Set(first.map(({ id }) => id));
  return [...first, ...others.filter(({ id }) => !known.has(id))];
}

/** The first page as it is now, and the further ones as they show: whoever has gone far down stays there. */
export function renewed<Row extends { id: string }>(
  first: readonly Row[],
  shown: readonly Row[],
  hasMore: boolean,
): Row[] {
  const end = shown.findIndex(({ id }) => id === first.at(-1)?.id);
  return joined(first, hasMore && end >= 0 ? shown.slice(end + 1) : []);
}

interface RestOfListProps {
  shown: number;
  total: number;
  more: More;
}

/** Under a list without a footer, while there are more. */
export const RestOfList = ({ shown, total, more }: RestOfListProps) =>
  shown < total && (
    <p className="py-3 text-center text-muted text-small">
      {shown.toLocaleString()} of {total.toLocaleString()}
      <MoreButton of={more} />
    </p>
  );

/** In the footer, after how many there are. Disabled, it would lose the focus, and Enter would bring no further page. */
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
