/** Which rows of a list are ticked. */
import { useEffect, useMemo, useRef, useState } from "react";

export interface Selection {
  /** In the order in which they were ticked. */
  ids: ReadonlySet<string>;
  /** Every row shown is ticked. */
  all: boolean;
  /** One row, or with Shift all from the last single one to this. */
  selectAt: (index: number, shift: boolean) => void;
  toggleAll: () => void;
  /** Otherwise only some of the rows are there yet, which isn't all that somebody means. */
  isWhole: boolean;
  clear: () => void;
}

export function useSelection(rows: readonly { id: string }[], isWhole = true): Selection {
  const [ids, setIds] = useState<ReadonlySet<string>>(new Set());
  // By its record, since a new order or filter moves it.
  const anchor = useRef<{ id: string; index: number } | null>(null);
  // Rows that somebody has deleted are ticked no longer.
  useEffect(() => setIds((now) => stillThere(now, rows)), [rows]);
  // The page is drawn more often than rows or ticks change, and there may be 50,000 of each.
  const all = useMemo(() => rows.length > 0 && rows.every(({ id }) => ids.has(id)), [rows, ids]);
  return {
    ids,
    all,
    selectAt(index, shift) {
      const row = rows[index];
      if (!row) return;
      const from = shift ? placeOf(anchor.current, rows) : -1;
      const range = from >= 0 && from !== index;
      if (!range) anchor.current = { id: row.id, index };
      const changed = range
        ? rows.slice(Math.min(from, index), Math.max(from, index) + 1).map(({ id }) => id)
        : [row.id];
      const ticked = new Set(changed);
      setIds(ids.has(row.id) ? ids.difference(ticked) : ids.union(ticked));
    },
    toggleAll: () => setIds(toggleSelectAll(ids, rows)),
    isWhole,
    clear: () => setIds((now) => (now.size === 0 ? now : new Set())),
  };
}

/** A record can have several rows, so its place counts as long as it is there. */
function placeOf(
  row: { id: string; index: number } | null,
  rows: readonly { id: string }[],
): number {
  if (!row) return -1;
  return rows[row.index]?.id === row.id ? row.index : rows.findIndex(({ id }) => id === row.id);
}

function stillThere(
  ids: ReadonlySet<string>,
  rows: readonly { id: string }[],
): ReadonlySet<string> {
  if (ids.size === 0) return ids;
  const present = new Set(rows.map(({ id }) => id));
  const there = [...ids].filter((id) => present.has(id));
  return there.length === ids.size ? ids : new Set(there);
}

function toggleSelectAll(
  ids: ReadonlySet<string>,
  rows: readonly { id: string }[],
): ReadonlySet<string> {
  return ids.size === rows.length ? new Set() : new Set(rows.map(({ id }) => id));
}
