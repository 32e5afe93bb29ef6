/** Draws only the visible rows of the agenda. */
import { useVirtualizer } from "@tanstack/react-virtual";
import { TriangleAlert } from "lucide-react";
import {
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
} from "react";
import { Badge } from "../../records/page-states.tsx";
import type { ShownTask } from "../../records/projected-task.ts";
import { classes } from "../../ui/classes.ts";
import type { AgendaGroup } from "./groups.ts";

export interface AgendaListHandle {
  showGroup: (key: string) => void;
}

interface AgendaListProps {
  groups: readonly AgendaGroup[];
  scroller: RefObject<HTMLElement | null>;
  handle: RefObject<AgendaListHandle | null>;
  /** `index` counts the tasks of all groups together. */
  renderRow: (task: ShownTask, index: number, group: AgendaGroup) => ReactNode;
}

type Line =
  | { type: "heading"; group: AgendaGroup }
  | { type: "empty"; group: AgendaGroup }
  | { type: "row"; group: AgendaGroup; task: ShownTask; index: number };

const HEADING_PX = 40;
const ROW_PX = 48;
/** The distance between the top of the scrolling element and the list, in pixels. */
const MARGIN_PX = 16;

export function AgendaList({ groups, scroller, handle, renderRow }: AgendaListProps) {
  const lines = useMemo(() => linesOf(groups), [groups]);
  const virtual = useVirtualizer({
    count: lines.length,
    getScrollElement: () => scroller.current,
    estimateSize: (at) => (lines[at]?.type === "heading" ? HEADING_PX : ROW_PX),
    getItemKey: (at) => keyOf(lines[at]),
    scrollMargin: MARGIN_PX,
    overscan: 5,
  });
  useImperativeHandle(handle, () => ({
    showGroup(key) {
      const at = lines.findIndex(({ type, group }) => type === "heading" && group.key === key);
      if (at >= 0) virtual.scrollToIndex(at, { align: "start", behavior: "smooth" });
    },
  }));
  const keptFocus = useKeptFocus(lines);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only listens to the rows inside
    <div
      {...keptFocus}
      onKeyDown={focusNeighbour}
      style={{ height: virtual.getTotalSize() }}
      className="relative"
    >
      {virtual.getVirtualItems().map(({ index: at, key, start, size }) => {
        const line = lines[at];
        return (
          <div
            key={key}
            data-index={at}
            style={{ top: start - MARGIN_PX, height: size }}
            className="absolute inset-x-0"
          >
            {line?.type === "row" && renderRow(line.task, line.index, line.group)}
            {line?.type === "heading" && <GroupHeading group={line.group} isFirst={at === 0} />}
            {line?.type === "empty" && (
              <p className="flex h-full items-center border-line border-t px-4 text-muted">
                Nothing on today.
              </p>
            )}
          </div>
        );
      })}
    </div>
  );
}

/** When the focused row disappears, because the user has completed or deleted its task, focuses the next row. */
function useKeptFocus(lines: readonly Line[]) {
  const list = useRef<HTMLDivElement>(null);
  const focused = useRef<number | null>(null);
  useLayoutEffect(() => {
    if (focused.current === null || document.activeElement !== document.body) return;
    const rows = [...(list.current?.querySelectorAll<HTMLElement>("[data-agenda-row]") ?? [])];
    const next = rows.find((row) => lineOf(row) >= Number(focused.current)) ?? rows.at(-1);
    next?.focus();
  }, [lines]);
  return {
    ref: list,
    onFocus({ target }: FocusEvent<HTMLElement>) {
      focused.current = target.matches(":focus-visible") ? lineOf(target) : null;
    },
    onBlur() {
      focused.current = null;
    },
  };
}

const lineOf = (element: HTMLElement): number =>
  Number(element.closest<HTMLElement>("[data-index]")?.dataset.index);

/** Finds the next row even at the edge of the visible part, because `overscan` draws some rows beyond it. */
function focusNeighbour(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  const rows = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-agenda-row]")];
  const at = rows.indexOf(event.target as HTMLElement);
  if (!step || at < 0) return;
  event.preventDefault();
  rows[at + step]?.focus();
}

function linesOf(groups: readonly AgendaGroup[]): Line[] {
  let index = 0;
  return groups.flatMap((group): Line[] => [
    { type: "heading", group },
    ...group.tasks.map((task): Line => ({ type: "row", group, task, index: index++ })),
    ...(group.tasks.length === 0 ? [{ type: "empty" as const, group }] : []),
  ]);
}

const keyOf = (line: Line | undefined): string =>
  `${line?.type === "row" ? line.task.id : line?.type} ${line?.group.key}`;

const GroupHeading = ({ group, isFirst }: { group: AgendaGroup; isFirst: boolean }) => (
  <h2
    className={classes(
      "flex h-full items-center gap-2 border-line px-4",
      !isFirst && "border-t",
      group.isLate && "text-danger",
    )}
  >
    {group.isLate && <TriangleAlert size={14} />}
    <span className="text-lead">{group.title}</span>
    <span className={classes(!group.isLate && "text-second")}>{group.note}</span>
    {group.isToday && <Badge tone="accent">Today</Badge>}
  </h2>
);
