/** Rows that still say the same stay the same objects, so that a fresh list draws only what has changed. */
import { useMemo, useRef } from "react";

interface Known<Row> {
  row: Row;
  text: string;
}

export function useSteadyRows<Row extends { id: string }>(rows: readonly Row[]): readonly Row[] {
  const known = useRef<ReadonlyMap<string, Known<Row>>>(new Map());
  return useMemo(() => {
    const next = new Map<string, Known<Row>>();
    for (const row of rows) {
      const before = known.current.get(row.id);
      const text = before?.row === row ? before.text : JSON.stringify(row);
      next.set(row.id, before?.text === text ? before : { row, text });
    }
    known.current = next;
    return Array.from(next.values(), ({ row }) => row);
  }, [rows]);
}
