/**
 * A list whose rows the user can reorder by dragging:
 *
 *   <SortableList items={tags} onReorder={(ids) => …}>
 *     {(tag) => <SettingsListRow tools={…}>…</SettingsListRow>}
 *   </SortableList>
 *
 * `withNewOrder` updates the positions of the items, to show the new order at once.
 */
import { useSortable } from "@dnd-kit/sortable";
import { GripVertical } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { IconButton } from "../ui/button.tsx";
import { classes } from "../ui/classes.ts";
import { Sortable } from "../ui/sortable.tsx";

interface SortableListProps<Item extends { id: string }> {
  items: readonly Item[];
  /** Without this, the rows can't be moved. */
  onReorder?: (ids: string[]) => void;
  children: (item: Item) => ReactNode;
}

const CARD_CLASS = "rounded-lg border border-line bg-sheet";

export function SortableList<Item extends { id: string }>(props: SortableListProps<Item>) {
  const { items, onReorder, children } = props;
  return (
    <Sortable ids={items.map(({ id }) => id)} noun="row" onReorder={onReorder}>
      <ul className={CARD_CLASS}>
        {items.map((item) => (
          <SortableRow key={item.id} id={item.id} movable={onReorder !== undefined}>
            {children(item)}
          </SortableRow>
        ))}
      </ul>
    </Sortable>
  );
}

interface SortableRowProps {
  id: string;
  movable: boolean;
  children: ReactNode;
}

function SortableRow({ id, movable, children }: SortableRowProps) {
  const { setNodeRef, setActivatorNodeRef, listeners, attributes, ...drag } = useSortable({ id });
  const { transform, transition, isDragging } = drag;
  return (
    <li
      ref={setNodeRef}
      style={{ transform: transform ? `translateY(${transform.y}px)` : undefined, transition }}
      className={classes(
        "group relative flex min-h-12 items-center border-line border-t bg-sheet pr-3 pl-6 first:rounded-t-lg first:border-t-0 last:rounded-b-lg hover:bg-quiet",
        isDragging && "z-10 rounded-lg shadow-float",
      )}
    >
      {movable && (
        <button
          ref={setActivatorNodeRef}
          type="button"
          {...attributes}
          {...listeners}
          aria-label="Drag to reorder"
          title="Drag to reorder"
          className={`absolute left-1 flex size-5 cursor-grab touch-none items-center justify-center rounded-sm text-second ${toolClass}`}
        >
          <GripVertical size={14} />
        </button>
      )}
      {children}
    </li>
  );
}

/** Sets the positions of the items in `ids` to 1, 2, 3… Other items keep theirs. */
export const withNewOrder = <Item extends { id: string; position: number }>(
  items: readonly Item[],
  ids: readonly string[],
): Item[] =>
  items.map((item) => {
    const index = ids.indexOf(item.id);
    return index < 0 ? item : { ...item, position: index + 1 };
  });

interface SettingsListRowProps {
  children: ReactNode;
  /** For example "5 deals". */
  count?: ReactNode;
  /** Buttons of the type `RowTool`. */
  tools?: ReactNode;
}

export const SettingsListRow = ({ children, count, tools }: SettingsListRowProps) => (
  <>
    <div className="flex min-w-0 flex-1 items-center gap-3 py-2">{children}</div>
    {count && <span className="shrink-0 px-3 text-second">{count}</span>}
    {tools && <span className="flex shrink-0 items-center">{tools}</span>}
  </>
);

/** Shows the button only if the row has the pointer or the focus. */
export const toolClass =
  "opacity-0 focus-visible:opacity-100 group-hover:opacity-100 group-focus-visible:opacity-100 pointer-coarse:opacity-100";

interface RowToolProps extends ComponentProps<typeof IconButton> {
  /** The look of a switch that is on. The button then is always visible. */
  activeClass?: string | false | 0;
}

export const RowTool = ({ activeClass, ...button }: RowToolProps) => (
  <IconButton {...button} size={28} className={activeClass || toolClass} />
);
