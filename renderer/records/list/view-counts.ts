/** How many of the loaded rows meet the conditions of each saved view. */
import type { ListedView } from "../../../bridge/contract/tags.ts";
import { matcherFor } from "../filter/match.ts";
import type { FilterField } from "../filter/model.ts";
import { useSliced, type Work } from "./slices.ts";
import { viewConditions } from "./view-in-route.ts";

const NO_COUNTS: ReadonlyMap<string, number> = new Map();

export function useViewCounts(
  views: readonly ListedView[],
  /** Null until they are there. */
  rows: readonly object[] | null,
  fields: readonly FilterField[],
): (view: ListedView) => number | undefined {
  const counts = useSliced(() => countAll(views, rows, fields), [views, rows, fields], NO_COUNTS);
  return ({ id }) => counts.get(id);
}

function* countAll(
  views: readonly ListedView[],
  rows: readonly object[] | null,
  fields: readonly FilterField[],
): Work<ReadonlyMap<string, number>> {
  const counts = new Map<string, number>();
  if (!rows) return counts;
  for (const view of views) {
    const matches = matcherFor(viewConditions(view), fields);
    let count = 0;
    for (const [index, row] of rows.entries()) {
      if (matches(row)) count++;
      if (index % 100 === 0) yield;
    }
    counts.set(view.id, count);
  }
  return counts;
}
