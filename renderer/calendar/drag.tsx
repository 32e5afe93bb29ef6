/** Carrying entries to other places of the calendar, and stretching them. */
import {
  type CollisionDetection,
  DndContext,
  type DragEndEvent,
  DragOverlay,
  KeyboardCode,
  type KeyboardCoordinateGetter,
  KeyboardSensor,
  PointerSensor,
  useDroppable,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import { type ReactNode, useState } from "react";
import type { ShownTask } from "../records/projected-task.ts";
import { neighbourOf, rescheduledTimes, startOfPlace, type Times } from "./places.ts";

interface CalendarDragProps {
  tasksByDate: ReadonlyMap<string, ShownTask[]>;
  onReschedule: (id: string, times: Times) => void;
  /** The copy that follows the pointer. */
  renderCopy: (task: ShownTask) => ReactNode;
  children: ReactNode;
}

export function CalendarDrag(props: CalendarDragProps) {
  const { tasksByDate, onReschedule, renderCopy, children } = props;
  const [carried, setCarried] = useState<ShownTask | null>(null);
  const sensors = useSensors(
    // A shorter press opens the entry.
    useSensor(PointerSensor, { activationConstraint: { distance: 4 } }),
    useSensor(KeyboardSensor, {
      coordinateGetter: toNeighbour,
      scrollBehavior: "auto",
      keyboardCodes: {
        start: [KeyboardCode.Space],
        cancel: [KeyboardCode.Esc],
        end: [KeyboardCode.Space, KeyboardCode.Enter],
      },
    }),
  );

  function drop({ over }: DragEndEvent) {
    setCarried(null);
    const times = carried && over && rescheduledTimes(carried, String(over.id));
    if (times) onReschedule(carried.id, times);
  }
  const nameOf = (id: unknown) => [...tasksByDate.values()].flat().find((task) => task.id === id);

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={placeUnder}
      accessibility={{
        screenReaderInstructions: {
          draggable:
            "Press Enter to open it, or Space to lift it, the arrow keys to carry it, and Enter to drop it.",
        },
        announcements: {
          onDragStart: ({ active }) => `${nameOf(active.id)?.title} lifted.`,
          onDragOver: ({ over }) => (over ? placeInWords(String(over.id)) : undefined),
          onDragEnd: ({ over }) =>
            over ? `Dropped on ${placeInWords(String(over.id))}.` : "It stays where it was.",
          onDragCancel: () => "It stays where it was.",
        },
      }}
      onDragStart={({ active }) => setCarried(nameOf(active.id) ?? null)}
      onDragEnd={drop}
      onDragCancel={() => setCarried(null)}
    >
      {children}
      <DragOverlay dropAnimation={null} className="pointer-events-none">
        {carried && renderCopy(carried)}
      </DragOverlay>
    </DndContext>
  );
}

function placeInWords(place: string): string {
  const day = { weekday: "long", month: "long", day: "numeric" } as const;
  const hour = place.split("|")[1];
  const time = Number.isNaN(Number(hour ?? "-")) ? {} : ({ hour: "numeric" } as const);
  return startOfPlace(place).toLocaleString(undefined, { ...day, ...time });
}

/** What lies under the pointer, or under the corner of what is carried by keyboard; not what is scrolled away. */
const placeUnder: CollisionDetection = (found) => {
  const { pointerCoordinates, collisionRect, droppableContainers } = found;
  const { x, y } = pointerCoordinates ?? { x: collisionRect.left + 8, y: collisionRect.top + 8 };
  const place = document
    .elementsFromPoint(x, y)
    .find((element): element is HTMLElement => Boolean((element as HTMLElement).dataset.place));
  const container = droppableContainers.find(({ id }) => id === place?.dataset.place);
  return container ? [{ id: container.id, data: { droppableContainer: container, value: 1 } }] : [];
};

const toNeighbour: KeyboardCoordinateGetter = (event, { context }) => {
  const next = context.over && neighbourOf(String(context.over.id), event.code);
  const place = next && context.droppableRects.get(next);
  if (!place) return undefined;
  event.preventDefault();
  return { x: place.left, y: place.top };
};

const TARGET_CLASS =
  "relative after:pointer-events-none after:absolute after:inset-px after:border after:border-accent after:border-dashed after:bg-accent-soft";

/** Makes an element a place where entries can be put. */
export function usePlace(place: string) {
  const { setNodeRef, isOver } = useDroppable({ id: place });
  return {
    place: { ref: setNodeRef, "data-place": place },
    targetClass: isOver && TARGET_CLASS,
  };
}
