/**
 * A list to sort by dragging. By keyboard, Space lifts an item and drops it, and the arrow keys move it:
 *
 *   <Sortable ids={ids} noun="row" onReorder={setIds}>
 *     {rows, each with `useSortable({ id })` of the drag and drop kit}
 *   </Sortable>
 */
import {
  closestCenter,
  DndContext,
  type DragEndEvent,
  DragOverlay,
  KeyboardSensor,
  PointerSensor,
  type UniqueIdentifier,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import {
  arrayMove,
  SortableContext,
  sortableKeyboardCoordinates,
  verticalListSortingStrategy,
} from "@dnd-kit/sortable";
import { type ReactNode, useMemo, useState } from "react";

interface SortableProps {
  ids: readonly string[];
  /** For screen readers. */
  noun: string;
  /** Without it, nothing can be moved. */
  onReorder?: (ids: string[]) => void;
  /** Follows the mouse, in place of the item itself. */
  renderDragged?: (id: string) => ReactNode;
  children: ReactNode;
}

// Constants, because new objects would render every item again.
const BY_POINTER = { activationConstraint: { distance: 4 } };
const BY_KEYS = { coordinateGetter: sortableKeyboardCoordinates };

export function Sortable({ ids, noun, onReorder, renderDragged, children }: SortableProps) {
  const [lifted, setLifted] = useState<string | null>(null);
  const sensors = useSensors(
    useSensor(PointerSensor, BY_POINTER),
    useSensor(KeyboardSensor, BY_KEYS),
  );
  const items = useMemo(() => [...ids], [ids.join()]);
  function drop({ active, over }: DragEndEvent) {
    setLifted(null);
    if (!over || over.id === active.id) return;
    const [from, to] = [active, over].map(({ id }) => ids.indexOf(String(id)));
    onReorder?.(arrayMove([...ids], from as number, to as number));
  }
  const positionOf = (id: UniqueIdentifier) =>
    `place ${ids.indexOf(String(id)) + 1} of ${ids.length}`;
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      onDragStart={({ active }) => setLifted(String(active.id))}
      onDragCancel={() => setLifted(null)}
      onDragEnd={drop}
      accessibility={{
        screenReaderInstructions: {
          draggable: `Press Space to lift the ${noun}, the arrow keys to carry it, and Space again to drop it.`,
        },
        announcements: {
          onDragStart: ({ active }) => `Lifted from ${positionOf(active.id)}.`,
          onDragOver: ({ active, over }) => `Over ${positionOf((over ?? active).id)}.`,
          onDragEnd: ({ active, over }) => `Dropped in ${positionOf((over ?? active).id)}.`,
          onDragCancel: ({ active }) => `Back in ${positionOf(active.id)}.`,
        },
      }}
    >
      <SortableContext items={items} strategy={verticalListSortingStrategy} disabled={!onReorder}>
        {children}
      </SortableContext>
      {renderDragged && (
        <DragOverlay dropAnimation={null}>{lifted !== null && renderDragged(lifted)}</DragOverlay>
      )}
    </DndContext>
  );
}
