/** The selected rows of a list. */
import { useEffect, useMemo, useRef, useState } from "react";

export interface Selection {
  /** In the order of selection. */
  ids: ReadonlySet<string>;
  all: boolean;
  /** Selects one row, or with Shift all rows from the last one to this. */
  selectAt: (index: number, shift: boolean) => void;
  toggleAll: () => void;
  /** Whether all rows are loaded. "Select all" is disabled until then, because it would miss some. */
  isWhole: boolean;
  clear: () => void;
}

export function useSelection(rows: readonly { id: string }[], isWhole = true): Selection {
  const [ids, setIds] = useState<ReadonlySet<string>>(new Set());
  // By id, because sorting and filtering move the row.
  const anchor = useRef<{ id: string; index: number } | null>(null);
  // Deselect rows that were deleted.
  useEffect(() => setIds((now) => withoutDeleted(now, rows)), [rows]);
  // Memoised, because there may be 50,000 rows, and the page renders often.
  const all = useMemo(() => rows.length > 0 && rows.every(({ id }) => ids.has(id)), [rows, ids]);
  return {
    ids,
    all,
    selectAt(index, shift) {
      const row = rows[index];
      if (!row) return;
      const from = shift ? indexOfRow(anchor.current, rows) : -1;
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

/** A record can have several rows, so check the old index first. */
function indexOfRow(
  row: { id: string; index: number } | null,
  rows: readonly { id: string }[],
): number {
  if (!row) return -1;
  return rows[row.index]?.id === row.id ? row.index : rows.findIndex(({ id }) => id === row.id);
}

function withoutDeleted(
  ids: ReadonlySet<string>,
  rows: readonly { id: string }[],
): ReadonlySet<string> {
  if (ids.size === 0) return ids;
  const present = new Set(rows.map(({ id }) => id));
  const remaining = [...ids].filter((id) => present.has(id));
  return remaining.length === ids.size ? ids : new Set(remaining);
}

function toggleSelectAll(
  ids: ReadonlySet<string>,
  rows: readonly { id: string }[],
): ReadonlySet<string> {
  return ids.size === rows.length ? new Set() : new Set(rows.map(({ id }) => id));
}
