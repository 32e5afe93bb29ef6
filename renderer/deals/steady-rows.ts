/** Rows that still say the same stay the same objects, so that a fresh list draws only what has changed. */
import { useMemo, useRef } from "react";

export function useSteadyRows<Row extends { id: string }>(rows: readonly Row[]): readonly Row[] {
  const known = useRef<ReadonlyMap<string, Row>>(new Map());
  return useMemo(() => {
    const steady = rows.map((row) => {
      const before = known.current.get(row.id);
      return before && saysTheSame(before, row) ? before : row;
    });
    known.current = new Map(steady.map((row) => [row.id, row]));
    return steady;
  }, [rows]);
}

/** Thousands are compared at once, so only what isn't plain is written out. */
function saysTheSame<Row extends object>(one: Row, other: Row): boolean {
  if (one === other) return true;
  for (const name in one) {
    const [before, now] = [one[name], other[name]];
    if (before === now) continue;
    if (typeof before !== "object" || JSON.stringify(before) !== JSON.stringify(now)) return false;
  }
  return true;
}
