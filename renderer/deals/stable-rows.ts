/** Keeps the same objects for unchanged rows, so that only changed rows are rendered after a reload. */
import { useMemo, useRef } from "react";

export function useStableRows<Row extends { id: string }>(rows: readonly Row[]): readonly Row[] {
  const previous = useRef<ReadonlyMap<string, Row>>(new Map());
  return useMemo(() => {
    const stable = rows.map((row) => {
      const before = previous.current.get(row.id);
      return before && hasSameValues(before, row) ? before : row;
    });
    previous.current = new Map(stable.map((row) => [row.id, row]));
    return stable;
  }, [rows]);
}

/** Only compares JSON for objects and lists, because thousands of rows are compared at once. */
function hasSameValues<Row extends object>(a: Row, b: Row): boolean {
  if (a === b) return true;
  for (const name in a) {
    const [before, now] = [a[name], b[name]];
    if (before === now) continue;
    if (typeof before !== "object" || JSON.stringify(before) !== JSON.stringify(now)) return false;
  }
  return true;
}
