/**
 * Carrying entries to other places of the calendar. A week has hundreds of places: they are elements with
 * `data-place`, found as the browser finds what lies under the pointer, so that none is drawn again for a drag.
 */
import {
  type Active,
  type Announcements,
  type CollisionDetection,
  DndContext,
  type DragEndEvent,
  DragOverlay,
  type DragStartEvent,
  KeyboardCode,
  KeyboardSensor,
  PointerSensor,
  useSensor,
  useSensors,
} from "@dnd-kit/core";
import { type ReactNode, useEffect, useRef, useState } from "react";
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
  onReschedule: (task: ShownTask, times: Times) => void;
  /** The copy that follows the pointer. */
  renderCopy: (task: ShownTask) => ReactNode;
  children: ReactNode;
}

type Collision = Parameters<CollisionDetection>[0];

export function CalendarDrag(props: CalendarDragProps) {
  const { onReschedule, renderCopy, children } = props;
  const [carried, setCarried] = useState<ShownTask | null>(null);
  /** Over which place it is. */
  const target = useRef<string | null>(null);
  /** The day on which it was taken up. */
  const from = useRef<string | undefined>(undefined);
  /** Where it was drawn last. */
  const drawn = useRef<Collision | null>(null);
  const released = useReleasedPointer();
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
  function start({ active, activatorEvent }: DragStartEvent) {
    const task = taskOf(active);
    const around = (activatorEvent.target as Element).closest<HTMLElement>("[data-place]");
    const due = new Date(task.due_at ?? 0);
    const place = around?.dataset.place ?? hourPlace(localDateKey(due), due.getHours());
    from.current = around ? place.split("|")[0] : undefined;
    drawn.current = null;
    setCarried(task);
    moveTo(place);
  }
  function drop({ active, activatorEvent }: DragEndEvent) {
    const pointer = activatorEvent instanceof PointerEvent && released.current;
    // Who lets go in haste is ahead of the last draw.
    const place =
      pointer && drawn.current ? placeOnRelease(drawn.current, pointer) : target.current;
    const task = taskOf(active);
    const times = place && rescheduledTimes(task, place, from.current);
    if (times) onReschedule(task, times);
    finish();
  }
  function finish() {
    moveTo(null);
    setCarried(null);
  }
  const announcements: Announcements = {
    onDragStart: ({ active }) => `${taskOf(active).title} lifted.`,
    onDragOver: () => (target.current ? placeInWords(target.current) : undefined),
    onDragEnd: () => "Dropped.",
    onDragCancel: () => "It stays where it was.",
  };

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={(collision) => {
        drawn.current = collision;
        const place = placeUnder(collision);
        return place ? [{ id: place }] : [];
      }}
      // The top row stays in sight: who aims at it doesn't mean the hours of the night.
      autoScroll={{ canScroll: () => !(target.current && isAllDayPlace(target.current)) }}
      accessibility={{
        announcements,
        screenReaderInstructions: {
          draggable:
            "Press Enter to open it, or Space to lift it, the arrow keys to carry it, and Enter to drop it. With Shift, the up and down arrows change its end.",
        },
      }}
      onDragStart={start}
      onDragOver={({ collisions }) => moveTo(collisions?.[0] ? String(collisions[0].id) : null)}
      onDragEnd={drop}
      onDragCancel={finish}
    >
      {children}
      <DragOverlay dropAnimation={null} className="hv-carried pointer-events-none">
        {carried && renderCopy(carried)}
      </DragOverlay>
    </DndContext>
  );
}

const elementOf = (place: string) => document.querySelector<HTMLElement>(`[data-place="${place}"]`);

const taskOf = ({ data }: Active): ShownTask => data.current?.task;

/** Where the pointer was let go last. It is heard before the drag ends. */
function useReleasedPointer() {
  const released = useRef<PointerEvent | null>(null);
  useEffect(() => {
    const listen = (event: PointerEvent) => {
      released.current = event;
    };
    window.addEventListener("pointerup", listen, true);
    return () => window.removeEventListener("pointerup", listen, true);
  }, []);
  return released;
}

function placeOnRelease(drawn: Collision, { clientX: x, clientY: y }: PointerEvent): string | null {
  const { pointerCoordinates, collisionRect } = drawn;
  const top = collisionRect.top + y - (pointerCoordinates?.y ?? y);
  return placeUnder({
    ...drawn,
    pointerCoordinates: { x, y },
    collisionRect: { ...collisionRect, top },
  });
}

function placeInWords(place: string): string {
  const day = { weekday: "long", month: "long", day: "numeric" } as const;
  const hour = place.split("|")[1];
  const time = Number.isNaN(Number(hour ?? "-")) ? {} : ({ hour: "numeric" } as const);
  return dateInWords(startOfPlace(place), { ...day, ...time });
}

/** What lies under the pointer, or under the corner of what is carried by keyboard; not what is scrolled away. */
function placeUnder({ active, pointerCoordinates, collisionRect }: Collision): string | null {
  const { x, y } = pointerCoordinates ?? { x: collisionRect.left + 8, y: collisionRect.top + 8 };
  const found = document.elementsFromPoint(x, y) as HTMLElement[];
  const element = found.find(({ dataset }) => dataset.place);
  const place = element?.dataset.place;
  if (!place) return null;
  const minutes: number | undefined = active.data.current?.minutes;
  if (!pointerCoordinates || minutes === undefined) return place;
  return placeOfStart(place, element.getBoundingClientRect(), collisionRect.top, minutes);
}

/** Long entries are taken up anywhere: not the hour under the pointer counts, but the one in which they now begin. */
function placeOfStart(place: string, slot: DOMRect, top: number, minutes: number): string {
  const [day = "", hour] = place.split("|");
  if (Number.isNaN(Number(hour))) return place;
  const hours = (top - slot.top) / slot.height - minutes / 60;
  return hourPlace(day, Math.min(23, Math.max(0, Number(hour) + Math.round(hours))));
}
