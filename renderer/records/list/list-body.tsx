/** The content of a list page: the table, or the reason why there is none. */
import type { ReactNode } from "react";
import { EmptyState, LoadFailureBanner, useRetry } from "../page-states.tsx";
import { TableSkeleton } from "./table-skeleton.tsx";

interface ListBodyProps {
  /** The plural noun, such as "contacts". */
  noun: string;
  list: { loading: boolean; error: string | null; rows: readonly unknown[]; reload: () => void };
  /** The number of rows that match the filter. */
  shown: number;
  /** Shown if there are no rows at all. */
  empty: ReactNode;
  /** Replaces the usual text if no row matches the filter. */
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
          // Keeps the footer at the bottom.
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
