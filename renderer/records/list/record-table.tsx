/**
 * A table that renders only the visible rows. The header, the checkboxes and the names stay while the rest scrolls. The
 * page filters and sorts the rows.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import {
  type KeyboardEvent,
  type MouseEvent,
  memo,
  type ReactNode,
  useEffect,
  useRef,
  useState,
} from "react";
import { Checkbox } from "../../ui/choice.tsx";
import { classes } from "../../ui/classes.ts";
import { useContextMenu } from "../../ui/context-menu.tsx";
import type { MenuItem } from "../../ui/menu.tsx";
import { useKeptRef } from "./kept-state.ts";
import type { Selection } from "./selection.ts";
import {
  ariaSort,
  type ColumnHead,
  HEAD_CELL_CLASS,
  HeaderCells,
  SortHeaderLabel,
  type Sorting,
} from "./table-header.tsx";

export interface TableColumn<Row> extends ColumnHead {
  width: number;
  /** Takes the free space of a wide window. */
  grows?: boolean;
  render: (row: Row) => ReactNode;
}

export type ColumnOf<Row> = Omit<TableColumn<Row>, "key">;

/** Turns an object of columns by key into a list. */
export function tableColumns<Row>(
  columns: Readonly<Record<string, ColumnOf<Row> | null>>,
): TableColumn<Row>[] {
  return Object.entries(columns).flatMap(([key, column]) => (column ? [{ key, ...column }] : []));
}

/** Without `onSort`, the table can't be sorted. */
interface RecordTableProps<Row extends { id: string }> extends Partial<Sorting> {
  /** For screen readers. */
  label: string;
  rows: readonly Row[];
  /** The filter of the rows. When it or the sorting changes, the table scrolls to the top. */
  filter?: unknown;
  columns: readonly TableColumn<Row>[];
  nameLabel?: string;
  nameWidth: number;
  renderName: (row: Row) => ReactNode;
  /** The name in the label of a row's checkbox. */
  nameOf: (row: Row) => string;
  /** Without it, rows have no checkboxes. */
  selection?: Selection;
  onRowClick?: (row: Row) => void;
  rowMenu?: (row: Row) => readonly MenuItem[];
  onReorderColumn?: (dragged: string, target: string) => void;
  /** Called near the last row, to load the next page. */
  onNearEnd?: () => void;
}

const CHECKBOX_COLUMN_WIDTH = 42;
const ROW_HEIGHT = 40;
/** Aligns the last column's figures with the right edge of the page. */
const LAST_INSET = "calc(var(--content-inset) - 12px)";
const OVERSCAN = 12;

export function RecordTable<Row extends { id: string }>(props: RecordTableProps<Row>) {
  const { rows, columns, nameLabel = "Name", nameWidth, selection } = props;
  const boxWidth = selection ? CHECKBOX_COLUMN_WIDTH : 0;
  const { sortKey = "", sortDir = "asc", onSort = () => {} } = props;
  const sorting = { sortKey, sortDir, onSort };
  const scroller = useRef<HTMLDivElement>(null);
  const scrolled = useKeptRef("scrolled", 0);
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN,
    initialOffset: scrolled.current,
    scrollPaddingStart: 32,
  });
  const { filter } = props;
  const isFirst = useRef(true);
  useEffect(() => {
    if (!isFirst.current) scroller.current?.scrollTo({ top: 0 });
    isFirst.current = false;
  }, [filter, sortKey, sortDir]);
  const { openMenu, menu } = useContextMenu();
  // Functions that never change, so that rows aren't rendered again when the page passes new ones.
  const latest = useRef(props);
  latest.current = props;
  const [actions] = useState<RowActions>(() => ({
    select: (index, shift) => latest.current.selection?.selectAt(index, shift),
    open: (row) => latest.current.onRowClick?.(row as Row),
    menu: (event, row) => openMenu(event, latest.current.rowMenu?.(row as Row) ?? []),
  }));

  const drawn = virtual.getVirtualItems();
  const isNearEnd = (drawn.at(-1)?.index ?? 0) >= rows.length - OVERSCAN;
  useEffect(() => {
    if (isNearEnd) latest.current.onNearEnd?.();
  }, [isNearEnd, rows.length]);
  const before = drawn[0]?.start ?? 0;
  const after = virtual.getTotalSize() - (drawn.at(-1)?.end ?? 0);
  const width = columns.reduce((sum, column) => sum + column.width, boxWidth + nameWidth);

  function moveByArrows(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const from = event.target as HTMLElement;
    const index = Number(from.closest("tr")?.getAttribute("aria-rowindex")) - HEADING_ROWS;
    const to = index + (step ?? 0);
    if (!step || Number.isNaN(index) || to < 0 || to >= rows.length) return;
    event.preventDefault();
    virtual.scrollToIndex(to);
    const kind = from.matches("input") ? "input" : "a, button";
    requestAnimationFrame(() =>
      scroller.current
        ?.querySelector<HTMLElement>(`[aria-rowindex="${to + HEADING_ROWS}"] :is(${kind})`)
        ?.focus({ preventScroll: true }),
    );
  }

  return (
    <div
      ref={scroller}
      onScroll={({ currentTarget }) => {
        scrolled.current = currentTarget.scrollTop;
        currentTarget.toggleAttribute("data-aside", currentTarget.scrollLeft > 0);
      }}
      className="hv-more-aside min-h-0 flex-1 items-start overflow-y-auto border-line border-t"
    >
      <table
        aria-label={props.label}
        aria-rowcount={rows.length + 1}
        style={{ minWidth: width }}
        className="w-full shrink-0 table-fixed border-separate border-spacing-0 text-left"
      >
        <colgroup>
          {selection && <col style={{ width: boxWidth }} />}
          <col style={{ width: nameWidth }} />
          {columns.map(({ key, width, grows }) => (
            <col key={key} style={{ width: grows ? undefined : width }} />
          ))}
          {/* Takes the free space of a wide window. */}
          <col style={{ width: columns.some(({ grows }) => grows) ? LAST_INSET : undefined }} />
        </colgroup>
        <thead className="sticky top-0 z-20">
          <tr aria-rowindex={1}>
            {selection && (
              <th
                className={classes(
                  HEAD_CELL_CLASS,
                  "sticky left-0 z-10 pr-0! pl-(--content-inset)!",
                )}
              >
                <Checkbox
                  data-select-all
                  aria-label="Select all"
                  checked={selection.all}
                  indeterminate={!selection.all && selection.ids.size > 0}
                  disabled={!selection.isWhole}
                  onChange={selection.toggleAll}
                  className="align-middle"
                />
              </th>
            )}
            <th
              aria-sort={ariaSort(sorting, "name")}
              style={{ left: boxWidth }}
              className={classes(
                HEAD_CELL_CLASS,
                "sticky z-10",
                !selection && "pl-(--content-inset)!",
              )}
            >
              <SortHeaderLabel
                head={{ key: "name", label: nameLabel, sortable: Boolean(props.onSort) }}
                sorting={sorting}
              />
            </th>
            <HeaderCells heads={columns} sorting={sorting} onReorder={props.onReorderColumn} />
            <td className={HEAD_CELL_CLASS} />
          </tr>
        </thead>
        <tbody onKeyDown={moveByArrows}>
          {before > 0 && <Spacer height={before} />}
          {drawn.map(({ index }) => {
            const row = rows[index];
            return (
              row && (
                <TableRow
                  key={row.id}
                  row={row}
                  index={index}
                  columns={columns as readonly TableColumn<never>[]}
                  renderName={props.renderName as (row: never) => ReactNode}
                  name={props.nameOf(row)}
                  hasCheckbox={selection !== undefined}
                  selected={selection?.ids.has(row.id) ?? false}
                  isClickable={Boolean(props.onRowClick)}
                  actions={actions}
                />
              )
            );
          })}
          {after > 0 && <Spacer height={after} />}
        </tbody>
      </table>
      {menu}
    </div>
  );
}

const HEADING_ROWS = 2;

/** Sticky cells make scrolling 20% slower, so they are sticky only while the table is scrolled sideways. */
const STAYING_CELL_CLASS = "in-data-aside:sticky z-10 border-line border-b [background:inherit]";
/** Like `truncate`, but doesn't make each cell a scroll container. */
const CUT_CLASS = "overflow-clip text-ellipsis whitespace-nowrap";

const Spacer = ({ height }: { height: number }) => (
  <tr style={{ height }}>
    <td />
  </tr>
);

interface RowActions {
  select: (index: number, shift: boolean) => void;
  open: (row: unknown) => void;
  menu: (event: MouseEvent, row: unknown) => void;
}

interface TableRowProps {
  row: unknown;
  index: number;
  columns: readonly TableColumn<never>[];
  renderName: (row: never) => ReactNode;
  name: string;
  /** Whether the row has a checkbox. */
  hasCheckbox: boolean;
  selected: boolean;
  isClickable: boolean;
  actions: RowActions;
}

const TableRow = memo(function TableRow(props: TableRowProps) {
  const { index, columns, renderName, name, hasCheckbox, selected, isClickable, actions } = props;
  const row = props.row as never;
  return (
    <tr
      aria-rowindex={index + HEADING_ROWS}
      aria-selected={selected}
      onClick={(event) => {
        const isTick = (event.target as Element).closest("[data-tick]");
        // A click on a link in the row has navigated already.
        if (!isTick && !event.defaultPrevented) actions.open(row);
      }}
      onContextMenu={(event) => actions.menu(event, row)}
      className={classes(
        "h-10 hover:bg-quiet",
        selected ? "[background:var(--selected)]!" : "bg-sheet",
        isClickable && "cursor-pointer",
      )}
    >
      {hasCheckbox && (
        <td
          data-tick
          className={classes(
            STAYING_CELL_CLASS,
            "left-0 cursor-default select-none pl-(--content-inset)",
          )}
        >
          <Checkbox
            aria-label={`Select ${name}`}
            checked={selected}
            onClick={(event) => actions.select(index, event.shiftKey)}
            onChange={() => {}}
            className="align-middle"
          />
        </td>
      )}
      <td
        style={{ left: hasCheckbox ? CHECKBOX_COLUMN_WIDTH : 0 }}
        className={classes(
          STAYING_CELL_CLASS,
          CUT_CLASS,
          "px-3 font-semibold",
          !hasCheckbox && "pl-(--content-inset)!",
        )}
      >
        {renderName(row)}
      </td>
      {columns.map(({ key, align, render }) => (
        <td
          key={key}
          className={classes(
            CUT_CLASS,
            "border-line border-b px-3",
            align === "right" && "text-right",
          )}
        >
          {render(row)}
        </td>
      ))}
      <td className="border-line border-b" />
    </tr>
  );
});
