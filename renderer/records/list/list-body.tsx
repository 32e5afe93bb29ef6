/** What stands under the chips of a list page: its table, or why there is none. */
import type { ReactNode } from "react";
import { EmptyState, LoadFailureBanner, useRetry } from "../page-states.tsx";
import { TableSkeleton } from "./table-skeleton.tsx";

interface ListBodyProps {
  /** What the list holds, in a sentence: "contacts". */
  noun: string;
  list: { loading: boolean; error: string | null; rows: readonly unknown[]; reload: () => void };
  /** How many of the rows the conditions leave. */
  shown: number;
  /** Instead of a list without rows. */
  empty: ReactNode;
  /** What to say when the conditions leave none, instead of the usual words. */
  noMatches?: [title: string, hint: string];
  onClearFilters: () => void;
  children: ReactNode;
}

export function ListBody(props: ListBodyProps) {
  const { noun, list, shown, empty, onClearFilters, children } = props;
  const [title, hint] = props.noMatches ?? ["No matches.", `No ${noun} match these filters.`];
  const { loading, error, rows, reload } = list;
  useRetry(error !== null && rows.length === 0, reload);
  if (error && rows.length === 0) {
    return (
      <EmptyState
        variant="plain"
        className="flex-1"
        tone="error"
        title={`Your ${noun} could not be loaded`}
        hint={error}
        actionLabel="Try again"
        onAction={reload}
      />
    );
  }
  if (loading) return <TableSkeleton />;
  if (rows.length === 0) return empty;
  return (
    <>
      {error && (
        <LoadFailureBanner failed={[noun]} onRetry={reload} className="mx-(--content-inset) mb-3" />
      )}
      {shown > 0 ? (
        children
      ) : (
        <EmptyState
          variant="plain"
          // The footer stays where it is.
          className="flex-1"
          title={title}
          hint={hint}
          secondaryLabel="Clear filters"
          onSecondary={onClearFilters}
        />
      )}
    </>
  );
}
