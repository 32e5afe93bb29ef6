/** Which columns a list shows and in which order, as chosen on this computer. */
import { useState } from "react";

export interface ColumnLayout<Column> {
  /** In the order shown, hidden ones included. */
  all: Column[];
  visible: Column[];
  hidden: ReadonlySet<string>;
  toggle: (key: string) => void;
  /** One place earlier (−1) or later (1). */
  move: (key: string, step: number) => void;
  /** The dragged column takes the target's place. */
  reorder: (dragged: string, target: string) => void;
  reset: () => void;
}

interface Stored {
  order: string[];
  hidden: string[];
}

interface LaidOut {
  key: string;
  custom?: boolean;
  spare?: boolean;
}

/** Until somebody chooses, spare columns and the account's own fields are hidden; later ones join at the end, shown. */
export function useColumnLayout<Column extends LaidOut>(
  entity: string,
  columns: readonly Column[],
): ColumnLayout<Column> {
  const [stored, setStored] = useState(() => readColumnLayout(entity));
  const all = inOrder(columns, stored?.order ?? []);
  const hidden = new Set(
    stored?.hidden ?? columns.filter(({ custom, spare }) => custom || spare).map(({ key }) => key),
  );
  const order = all.map(({ key }) => key);

  function keep(layout: Stored | null) {
    setStored(layout);
    try {
      if (layout) localStorage.setItem(columnLayoutKey(entity), JSON.stringify(layout));
      else localStorage.removeItem(columnLayoutKey(entity));
    } catch {
      // It holds as long as the page is open.
    }
  }
  function place(key: string, at: number) {
    if (!order.includes(key) || at < 0 || at >= order.length) return;
    const others = order.filter((other) => other !== key);
    keep({ order: others.toSpliced(at, 0, key), hidden: [...hidden] });
  }

  return {
    all,
    visible: all.filter(({ key }) => !hidden.has(key)),
    hidden,
    toggle: (key) => keep({ order, hidden: [...hidden.symmetricDifference(new Set([key]))] }),
    move: (key, step) => place(key, order.indexOf(key) + step),
    reorder: (dragged, target) => place(dragged, order.indexOf(target)),
    reset: () => keep(null),
  };
}

function inOrder<Column extends LaidOut>(columns: readonly Column[], order: string[]): Column[] {
  const known = order.flatMap((key) => columns.find((column) => column.key === key) ?? []);
  return [...known, ...columns.filter((column) => !known.includes(column))];
}

const columnLayoutKey = (entity: string) => `hv_columns_v2_${entity}`;

function readColumnLayout(entity: string): Stored | null {
  try {
    const { order, hidden } = JSON.parse(localStorage.getItem(columnLayoutKey(entity)) ?? "null");
    if (!Array.isArray(order) || !Array.isArray(hidden)) return null;
    return { order: order.map(String), hidden: hidden.map(String) };
  } catch {
    return null;
  }
}
