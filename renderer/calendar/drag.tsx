/**
 * Carrying entries to other places of the calendar. A week has hundreds of places: they are elements with
 * `data-place`, found as the browser finds what lies under the pointer, so that none is drawn again for a drag.
 */
import {
  type Announcements,
  type CollisionDetection,
  DndContext,
  DragOverlay,
  KeyboardCode,
  KeyboardSensor,
  PointerSensor,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import { type ReactNode, useRef, useState } from "react";
import type { ShownTask } from "../records/projected-task.ts";
import { localDateKey } from "../tasks/index.ts";
import { dateInWords } from "../ui/dates.ts";
import {
  hourPlace,
  isAllDayPlace,
  neighbourOf,
  rescheduledTimes,
  startOfPlace,
  type Times,
} from "./places.ts";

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
  /** Over which place it is. */
  const target = useRef<string | null>(null);
  const sensors = useSensors(
    // A shorter press opens the entry.
    useSensor(PointerSensor, { activationConstraint: { distance: 4 } }),
    useSensor(KeyboardSensor, {
      coordinateGetter(event) {
        const next = target.current && neighbourOf(target.current, event.code);
        const place = next && elementOf(next)?.getBoundingClientRect();
        if (!place) return undefined;
        event.preventDefault();
        // At once, since the next key may come before the next draw.
        moveTo(next);
        return { x: place.left, y: place.top };
      },
      scrollBehavior: "auto",
      keyboardCodes: {
        start: [KeyboardCode.Space],
        cancel: [KeyboardCode.Esc],
        end: [KeyboardCode.Space, KeyboardCode.Enter],
      },
    }),
  );

  function moveTo(place: string | null) {
    if (target.current) elementOf(target.current)?.removeAttribute("data-target");
    if (place) elementOf(place)?.setAttribute("data-target", "");
    target.current = place;
  }
  function start(id: string) {
    const task = taskOf(id);
    setCarried(task ?? null);
    moveTo(task ? presentPlace(task) : null);
  }
  function finish(place: string | null) {
    moveTo(null);
    setCarried(null);
    const times = carried && place && rescheduledTimes(carried, place);
    if (times) onReschedule(carried.id, times);
  }
  const taskOf = (id: unknown) => [...tasksByDate.values()].flat().find((task) => task.id === id);
  const announcements: Announcements = {
    onDragStart: ({ active }) => `${taskOf(active.id)?.title} lifted.`,
    onDragOver: () => (target.current ? placeInWords(target.current) : undefined),
    onDragEnd: () => "Dropped.",
    onDragCancel: () => "It stays where it was.",
  };

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={placeUnder}
      // The top row stays in sight: who aims at it doesn't mean the hours of the night.
      autoScroll={{ canScroll: () => !(target.current && isAllDayPlace(target.current)) }}
      accessibility={{
        announcements,
        screenReaderInstructions: {
          draggable:
            "Press Enter to open it, or Space to lift it, the arrow keys to carry it, and Enter to drop it. With Shift, the up and down arrows change its end.",
        },
      }}
      onDragStart={({ active }) => start(String(active.id))}
      onDragOver={({ collisions }) => moveTo(collisions?.[0] ? String(collisions[0].id) : null)}
      onDragEnd={() => finish(target.current)}
      onDragCancel={() => finish(null)}
    >
      {children}
      <DragOverlay dropAnimation={null} className="pointer-events-none">
        {carried && renderCopy(carried)}
      </DragOverlay>
    </DndContext>
  );
}

const elementOf = (place: string) => document.querySelector<HTMLElement>(`[data-place="${place}"]`);

/** Where an entry stands: within its place, or over the hours of its day. */
function presentPlace({ id, due_at }: ShownTask): string {
  const around = document
    .querySelector(`[data-entry="${id}"]`)
    ?.closest<HTMLElement>("[data-place]");
  const due = new Date(due_at ?? 0);
  return around?.dataset.place ?? hourPlace(localDateKey(due), due.getHours());
}

function placeInWords(place: string): string {
  const day = { weekday: "long", month: "long", day: "numeric" } as const;
  const hour = place.split("|")[1];
  const time = Number.isNaN(Number(hour ?? "-")) ? {} : ({ hour: "numeric" } as const);
  return dateInWords(startOfPlace(place), { ...day, ...time });
}

/** What lies under the pointer, or under the corner of what is carried by keyboard; not what is scrolled away. */
const placeUnder: CollisionDetection = ({ active, pointerCoordinates, collisionRect }) => {
  const { x, y } = pointerCoordinates ?? { x: collisionRect.left + 8, y: collisionRect.top + 8 };
  const found = document.elementsFromPoint(x, y) as HTMLElement[];
  const element = found.find(({ dataset }) => dataset.place);
  const place = element?.dataset.place;
  if (!place) return [];
  const minutes: number | undefined = active.data.current?.minutes;
  if (!pointerCoordinates || minutes === undefined) return [{ id: place }];
  return [{ id: placeOfStart(place, element.getBoundingClientRect(), collisionRect.top, minutes) }];
};

/** Long entries are taken up anywhere: not the hour under the pointer counts, but the one in which they now begin. */
function placeOfStart(place: string, slot: DOMRect, top: number, minutes: number): string {
  const [day = "", hour] = place.split("|");
  if (Number.isNaN(Number(hour))) return place;
  const hours = (top - slot.top) / slot.height - minutes / 60;
  return hourPlace(day, Math.min(23, Math.max(0, Number(hour) + Math.round(hours))));
}
