/**
 * The user's own things in one card, put in order by dragging:
 *
 *   <SortableList items={tags} onReorder={(ids) => …}>
 *     {(tag) => <SettingsListRow tools={…}>…</SettingsListRow>}
 *   </SortableList>
 *
 * `inOrder` gives the things the places of their new order.
 */
import { useSortable } from "@dnd-kit/sortable";
import { GripVertical } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { IconButton } from "../ui/button.tsx";
import { classes } from "../ui/classes.ts";
import { Sortable } from "../ui/sortable.tsx";

interface SortableListProps<Item extends { id: string }> {
  items: readonly Item[];
  /** Without it the rows stay where they are. */
  onReorder?: (ids: string[]) => void;
  children: (item: Item) => ReactNode;
}

const CARD = "rounded-lg border border-line bg-sheet";

export function SortableList<Item extends { id: string }>(props: SortableListProps<Item>) {
  const { items, onReorder, children } = props;
  return (
    <Sortable ids={items.map(({ id }) => id)} noun="row" onReorder={onReorder}>
      <ul className={CARD}>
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

/** Those whose ids are named take the places 1, 2, 3… */
export const inOrder = <Item extends { id: string; position: number }>(
  items: readonly Item[],
  ids: readonly string[],
): Item[] =>
  items.map((item) => {
    const at = ids.indexOf(item.id);
    return at < 0 ? item : { ...item, position: at + 1 };
  });

interface SettingsListRowProps {
  children: ReactNode;
  /** How much of it there is: "5 deals". */
  count?: ReactNode;
  /** Each a `RowTool`. */
  tools?: ReactNode;
}

export const SettingsListRow = ({ children, count, tools }: SettingsListRowProps) => (
  <>
    <div className="flex min-w-0 flex-1 items-center gap-3 py-2">{children}</div>
    {count && <span className="shrink-0 px-3 text-second">{count}</span>}
    {tools && <span className="flex shrink-0 items-center">{tools}</span>}
  </>
);

/** Shows with the pointer or the focus. */
export const toolClass =
  "opacity-0 focus-visible:opacity-100 group-hover:opacity-100 group-focus-visible:opacity-100 pointer-coarse:opacity-100";

interface RowToolProps extends ComponentProps<typeof IconButton> {
  /** How it looks while what it switches is on: it then stays. */
  lit?: string | false | 0;
}

export const RowTool = ({ lit, ...button }: RowToolProps) => (
  <IconButton {...button} size={28} className={lit || toolClass} />
);
