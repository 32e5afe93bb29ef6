/** Counts the rows that match each saved view. */
import type { ListedView } from "../../../bridge/contract/tags.ts";
import { matcherFor } from "../filter/match.ts";
import type { FilterField } from "../filter/model.ts";
import { parseViewFilter, type ViewFilter } from "./saved-views.ts";
import { useSliced, type Work } from "./slices.ts";

const NO_COUNTS: ReadonlyMap<string, number> = new Map();

/**
 * Matches the parts of a view besides its conditions. Null if only the service can do that. Must always be the same
 * function.
 */
type OwnMatcher<Row> = (filter: ViewFilter) => ((row: Row) => boolean) | null;

export function useViewCounts<Row extends object>(
  views: readonly ListedView[],
  /** All rows, whatever the page's filter. Null until they are loaded. */
  rows: readonly Row[] | null,
  fields: readonly FilterField[],
  ownMatcher: OwnMatcher<Row>,
): (view: ListedView) => number | undefined {
  const counts = useSliced(
    () => countAll(views, rows, fields, ownMatcher),
    [views, rows, fields],
    NO_COUNTS,
  );
  return ({ id }) => counts.get(id);
}

function* countAll<Row extends object>(
  views: readonly ListedView[],
  rows: readonly Row[] | null,
  fields: readonly FilterField[],
  ownMatcher: OwnMatcher<Row>,
): Work<ReadonlyMap<string, number>> {
  const counts = new Map<string, number>();
  if (!rows) return counts;
  for (const view of views) {
    const filter = parseViewFilter(view);
    const [byConditions, byOwn] = [matcherFor(filter, fields), ownMatcher(filter)];
    if (!byOwn) continue;
    let count = 0;
    for (const [index, row] of rows.entries()) {
      if (byOwn(row) && byConditions(row)) count++;
      if (index % 100 === 0) yield;
    }
    counts.set(view.id, count);
  }
  return counts;
}
