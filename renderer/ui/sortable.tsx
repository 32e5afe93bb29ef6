/**
 * Puts things in order by dragging. By keyboard a grip is lifted with Space and carried with the arrow keys:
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
  /** What one of them is called. */
  noun: string;
  /** Without it they stay where they are. */
  onReorder?: (ids: string[]) => void;
  /** What follows the pointer where that isn't the thing itself. */
  carried?: (id: string) => ReactNode;
  children: ReactNode;
}

// Always the same, or each of the things would be drawn anew with whatever is around them.
const BY_POINTER = { activationConstraint: { distance: 4 } };
const BY_KEYS = { coordinateGetter: sortableKeyboardCoordinates };

export function Sortable({ ids, noun, onReorder, carried, children }: SortableProps) {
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
  const placeOf = (id: UniqueIdentifier) => `place ${ids.indexOf(String(id)) + 1} of ${ids.length}`;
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
          onDragStart: ({ active }) => `Lifted from ${placeOf(active.id)}.`,
          onDragOver: ({ active, over }) => `Over ${placeOf((over ?? active).id)}.`,
          onDragEnd: ({ active, over }) => `Dropped in ${placeOf((over ?? active).id)}.`,
          onDragCancel: ({ active }) => `Back in ${placeOf(active.id)}.`,
        },
      }}
    >
      <SortableContext items={items} strategy={verticalListSortingStrategy} disabled={!onReorder}>
        {children}
      </SortableContext>
      {carried && (
        <DragOverlay dropAnimation={null}>{lifted !== null && carried(lifted)}</DragOverlay>
      )}
    </DndContext>
  );
}
