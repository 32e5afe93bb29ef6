/** Number columns have the same width in all tables, so that they line up. */
import { type ReactNode, useState } from "react";
import { SecondaryButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";

export interface Column {
  label: string;
  /** Text columns share the width that is left. */
  isFigure?: boolean;
  width?: number;
}

interface ReportTableProps {
  label: string;
  columns: readonly Column[];
  rows: readonly { key: string; cells: readonly ReactNode[] }[];
  totals?: readonly ReactNode[];
  /** The service returns no more rows than this. */
  maxRows?: number;
}

const FIGURE_WIDTH = 140;
const TEXT_WIDTH = 200;
const ROW_HEIGHT = 40;
/** More rows would block the page while they are drawn. */
const INITIAL_ROWS = 50;

export function ReportTable({ label, columns, rows, totals, maxRows }: ReportTableProps) {
  const [showsAll, setShowsAll] = useState(false);
  const shown = showsAll ? rows : rows.slice(0, INITIAL_ROWS);
  const widthOf = ({ isFigure, width = isFigure ? FIGURE_WIDTH : undefined }: Column) => width;
  const minWidth = columns.reduce((sum, column) => sum + (widthOf(column) ?? TEXT_WIDTH), 0);
  const cellClass = (index: number) =>
    classes("truncate px-4", columns[index]?.isFigure && "text-right");
  return (
    <div
      // Tables out of sight aren't drawn.
      style={{ containIntrinsicHeight: `auto ${shown.length * ROW_HEIGHT}px` }}
      className="rounded-lg border border-line [content-visibility:auto]"
    >
      <div className="hv-more-aside">
        <table
          aria-label={label}
          style={{ minWidth }}
          className="w-full shrink-0 table-fixed text-left"
        >
          <colgroup>
            {columns.map((column) => (
              <col key={column.label} style={{ width: widthOf(column) }} />
            ))}
          </colgroup>
          <thead>
            <tr className="h-8 text-second text-small">
              {columns.map((column, index) => (
                <th key={column.label} className={classes(cellClass(index), "font-medium")}>
                  {column.label}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {shown.map(({ key, cells }) => (
              <tr key={key} className="h-10 border-line border-t hover:bg-quiet">
                {cells.map((cell, index) => (
                  <td key={columns[index]?.label} className={cellClass(index)}>
                    {cell}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
          {totals && (
            <tfoot>
              <tr className="h-10 border-edge border-t font-semibold">
                {totals.map((cell, index) => (
                  <td key={columns[index]?.label} className={cellClass(index)}>
                    {cell}
                  </td>
                ))}
              </tr>
            </tfoot>
          )}
        </table>
      </div>
      {shown.length < rows.length && (
        <div className="border-line border-t px-4 py-2">
          <SecondaryButton size="sm" onClick={() => setShowsAll(true)}>
            Show {(rows.length - shown.length).toLocaleString()} more
          </SecondaryButton>
        </div>
      )}
      {shown.length === maxRows && (
        <p className="border-line border-t px-4 py-2 text-second">
          These are the first {maxRows}. The download has them all.
        </p>
      )}
    </div>
  );
}
