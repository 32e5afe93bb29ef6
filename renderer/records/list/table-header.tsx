/** Column headers of a table. A click sorts, and dragging moves the column. */
import { DndContext, type DragEndEvent, PointerSensor, useSensor, useSensors } from "@dnd-kit/core";
import { horizontalListSortingStrategy, SortableContext, useSortable } from "@dnd-kit/sortable";
import { ArrowDown, ArrowUp, ChevronsUpDown, Columns3 } from "lucide-react";
import { classes } from "../../ui/classes.ts";
import type { SortDirection } from "../custom-field-values.ts";

export interface ColumnHead {
  key: string;
  label: string;
  align?: "right";
  sortable?: boolean;
  /** A custom field. */
  custom?: boolean;
  /** Hidden by default, because all columns together would be too wide. */
  spare?: boolean;
}

export interface Sorting {
  sortKey: string;
  sortDir: SortDirection;
  onSort: (key: string) => void;
}

export const HEAD_CELL_CLASS =
  "h-8 select-none border-line border-b bg-sheet px-3 font-medium text-second text-small";

export const ariaSort = ({ sortKey, sortDir }: Sorting, key: string) =>
  sortKey === key ? (sortDir === "asc" ? "ascending" : "descending") : undefined;

export function SortHeaderLabel({ head, sorting }: { head: ColumnHead; sorting: Sorting }) {
  const { key, label, sortable, custom, align } = head;
  const words = (
    <>
      {custom && <Columns3 size={12} aria-hidden="true" className="text-muted" />}
      <span className="truncate">{label}</span>
    </>
  );
  // In right-aligned columns, the arrow is before the label, so that label and figures end at the same place.
  const place = classes("flex items-center gap-1", align === "right" && "flex-row-reverse");
  if (!sortable) return <span className={place}>{words}</span>;
  const sorted = sorting.sortKey === key;
  const ascending = sorting.sortDir === "asc";
  const Arrow = !sorted ? ChevronsUpDown : ascending ? ArrowUp : ArrowDown;
  const title = !sorted
    ? `Sort by ${label}`
    : ascending
      ? "Sorted ascending — click for descending"
      : "Sorted descending — click for ascending";
  return (
    <button
      type="button"
      title={title}
      onClick={() => sorting.onSort(key)}
      className={classes(place, "group w-full hover:text-ink", sorted && "font-semibold text-ink")}
    >
      {words}
      <Arrow
        size={12}
        aria-hidden="true"
        className={classes(!sorted && "opacity-0 group-hover:opacity-60")}
      />
    </button>
  );
}

interface HeaderCellsProps {
  heads: readonly ColumnHead[];
  sorting: Sorting;
  onReorder?: (dragged: string, target: string) => void;
}

/** By keyboard, columns are moved in the columns menu. */
export function HeaderCells({ heads, sorting, onReorder }: HeaderCellsProps) {
  const sensors = useSensors(useSensor(PointerSensor, { activationConstraint: { distance: 4 } }));
  function drop({ active, over }: DragEndEvent) {
    if (over && over.id !== active.id) onReorder?.(String(active.id), String(over.id));
  }
  return (
    <DndContext
      sensors={sensors}
      onDragEnd={drop}
      // The kit's texts for screen readers can't be inside a table row.
      accessibility={{ container: document.body }}
    >
      <SortableContext
        items={heads.map(({ key }) => key)}
        strategy={horizontalListSortingStrategy}
        disabled={!onReorder}
      >
        {heads.map((head) => (
          <HeaderCell key={head.key} head={head} sorting={sorting} movable={Boolean(onReorder)} />
        ))}
      </SortableContext>
    </DndContext>
  );
}

interface HeaderCellProps {
  head: ColumnHead;
  sorting: Sorting;
  movable: boolean;
}

function HeaderCell({ head, sorting, movable }: HeaderCellProps) {
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({
    id: head.key,
  });
  return (
    <th
      ref={setNodeRef}
      {...listeners}
      aria-sort={ariaSort(sorting, head.key)}
      title={movable ? `${head.label} — drag to reorder` : undefined}
      style={{ transform: transform ? `translateX(${transform.x}px)` : undefined, transition }}
      className={classes(HEAD_CELL_CLASS, isDragging && "relative z-10 opacity-60")}
    >
      <SortHeaderLabel head={head} sorting={sorting} />
    </th>
  );
}
