/** The columns of a list and their order, as chosen on this computer. */
import { useState } from "react";

export interface ColumnLayout<Column> {
  /** All columns in their order, including hidden ones. */
  all: Column[];
  visible: Column[];
  hidden: ReadonlySet<string>;
  toggle: (key: string) => void;
  /** Moves by one: -1 to the left, 1 to the right. */
  move: (key: string, step: number) => void;
  reorder: (dragged: string, target: string) => void;
  reset: () => void;
}

interface Stored {
  order: string[];
  hidden: string[];
}

interface ColumnOptions {
  key: string;
  custom?: boolean;
  spare?: boolean;
}

/**
 * At first, spare columns and custom fields are hidden. Columns that are new since the user's choice appear at the end.
 */
export function useColumnLayout<Column extends ColumnOptions>(
  entity: string,
  columns: readonly Column[],
): ColumnLayout<Column> {
  const [stored, setStored] = useState(() => readColumnLayout(entity));
  const all = sortColumns(columns, stored?.order ?? []);
  const hidden = new Set(
    stored?.hidden ?? columns.filter(({ custom, spare }) => custom || spare).map(({ key }) => key),
  );
  const order = all.map(({ key }) => key);

  function store(layout: Stored | null) {
    setStored(layout);
    try {
      if (layout) localStorage.setItem(columnLayoutKey(entity), JSON.stringify(layout));
      else localStorage.removeItem(columnLayoutKey(entity));
    } catch {
      // Without storage, the layout is kept until the page is closed.
    }
  }
  function moveTo(key: string, index: number) {
    if (!order.includes(key) || index < 0 || index >= order.length) return;
    const others = order.filter((other) => other !== key);
    store({ order: others.toSpliced(index, 0, key), hidden: [...hidden] });
  }

  return {
    all,
    visible: all.filter(({ key }) => !hidden.has(key)),
    hidden,
    toggle: (key) => store({ order, hidden: [...hidden.symmetricDifference(new Set([key]))] }),
    move: (key, step) => moveTo(key, order.indexOf(key) + step),
    reorder: (dragged, target) => moveTo(dragged, order.indexOf(target)),
    reset: () => store(null),
  };
}

function sortColumns<Column extends ColumnOptions>(
  columns: readonly Column[],
  order: string[],
): Column[] {
  const ordered = order.flatMap((key) => columns.find((column) => column.key === key) ?? []);
  return [...ordered, ...columns.filter((column) => !ordered.includes(column))];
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
