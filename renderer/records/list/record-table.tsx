/**
 * The table of contacts and companies: only the rows in sight are drawn, heading, ticks and names stay while the rest
 * scrolls. It reports what is pressed; the page orders and filters its rows.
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
  /** It takes what a wide window has left, instead of the room after the last one. */
  grows?: boolean;
  render: (row: Row) => ReactNode;
}

export type ColumnOf<Row> = Omit<TableColumn<Row>, "key">;

/** From an object that has them by their keys. */
export function tableColumns<Row>(
  columns: Readonly<Record<string, ColumnOf<Row> | null>>,
): TableColumn<Row>[] {
  return Object.entries(columns).flatMap(([key, column]) => (column ? [{ key, ...column }] : []));
}

/** Without `onSort` the rows stay as they come. */
interface RecordTableProps<Row extends { id: string }> extends Partial<Sorting> {
  /** What the table lists, for screen readers. */
  label: string;
  rows: readonly Row[];
  /** By what they were found. Rows found or sorted otherwise are seen from the first on. */
  filter?: unknown;
  columns: readonly TableColumn<Row>[];
  nameLabel?: string;
  nameWidth: number;
  renderName: (row: Row) => ReactNode;
  /** The words by which a row's box is known. */
  nameOf: (row: Row) => string;
  /** Without one, rows have no boxes to tick. */
  selection?: Selection;
  onRowClick?: (row: Row) => void;
  rowMenu?: (row: Row) => readonly MenuItem[];
  onReorderColumn?: (dragged: string, target: string) => void;
  /** For lists that come a page at a time: asks for the next one. */
  onNearEnd?: () => void;
}

const CHECKBOX_COLUMN_WIDTH = 42;
const ROW_HEIGHT = 40;
/** With the padding of a cell, figures then end where the page does. */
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
  // The rows stay as they are while the page's functions change around them.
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
          {/* Takes what a wide window has left. */}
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
                  ticks={selection !== undefined}
                  selected={selection?.ids.has(row.id) ?? false}
                  opens={Boolean(props.onRowClick)}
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

/** Cells that stay make each frame of scrolling dearer by a fifth, so they do only while the list is scrolled sideways. */
const STAYING_CELL_CLASS = "in-data-aside:sticky z-10 border-line border-b [background:inherit]";
/** As `truncate` does it, but without making each cell something that could be scrolled. */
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
  /** Whether it has a box. */
  ticks: boolean;
  selected: boolean;
  opens: boolean;
  actions: RowActions;
}

const TableRow = memo(function TableRow(props: TableRowProps) {
  const { index, columns, renderName, name, ticks, selected, opens, actions } = props;
  const row = props.row as never;
  return (
    <tr
      aria-rowindex={index + HEADING_ROWS}
      aria-selected={selected}
      onClick={(event) => {
        const isTick = (event.target as Element).closest("[data-tick]");
        // A link in the row has led there already.
        if (!isTick && !event.defaultPrevented) actions.open(row);
      }}
      onContextMenu={(event) => actions.menu(event, row)}
      className={classes(
        "h-10 hover:bg-quiet",
        selected ? "[background:var(--selected)]!" : "bg-sheet",
        opens && "cursor-pointer",
      )}
    >
      {ticks && (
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
        style={{ left: ticks ? CHECKBOX_COLUMN_WIDTH : 0 }}
        className={classes(
          STAYING_CELL_CLASS,
          CUT_CLASS,
          "px-3 font-semibold",
          !ticks && "pl-(--content-inset)!",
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
