/**
 * Drags entries to other slots of the calendar. A week has hundreds of slots. They are plain elements with `data-slot`,
 * which are looked up at the pointer's position, so that React doesn't render them again during a drag.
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
  hourSlot,
  isAllDaySlot,
  neighbourOf,
  rescheduledTimes,
  startOfSlot,
  type Times,
} from "./slots.ts";

interface CalendarDragProps {
  onReschedule: (task: ShownTask, times: Times) => void;
  /** Draws the copy that follows the pointer. */
  renderCopy: (task: ShownTask) => ReactNode;
  children: ReactNode;
}

type Collision = Parameters<CollisionDetection>[0];

export function CalendarDrag(props: CalendarDragProps) {
  const { onReschedule, renderCopy, children } = props;
  const [dragged, setDragged] = useState<ShownTask | null>(null);
  const target = useRef<string | null>(null);
  /** The day from which an entry of several days is dragged. */
  const draggedFrom = useRef<string | undefined>(undefined);
  const lastCollision = useRef<Collision | null>(null);
  const released = useLastPointerUp();
  const sensors = useSensors(
    // After a shorter movement it is a click, which opens the entry.
    useSensor(PointerSensor, { activationConstraint: { distance: 4 } }),
    useSensor(KeyboardSensor, {
      coordinateGetter(event) {
        const next = target.current && neighbourOf(target.current, event.code);
        const rect = next && elementOf(next)?.getBoundingClientRect();
        if (!rect) return undefined;
        event.preventDefault();
        // Don't wait for `onDragOver`, because the next key may be pressed before it.
        moveTo(next);
        return { x: rect.left, y: rect.top };
      },
      scrollBehavior: "auto",
      keyboardCodes: {
        start: [KeyboardCode.Space],
        cancel: [KeyboardCode.Esc],
        end: [KeyboardCode.Space, KeyboardCode.Enter],
      },
    }),
  );

  function moveTo(slot: string | null) {
    if (target.current) elementOf(target.current)?.removeAttribute("data-target");
    if (slot) elementOf(slot)?.setAttribute("data-target", "");
    target.current = slot;
  }
  function start({ active, activatorEvent }: DragStartEvent) {
    const task = taskOf(active);
    const around = (activatorEvent.target as Element).closest<HTMLElement>("[data-slot]");
    const due = new Date(task.due_at ?? 0);
    const slot = around?.dataset.slot ?? hourSlot(localDateKey(due), due.getHours());
    draggedFrom.current = around ? slot.split("|")[0] : undefined;
    lastCollision.current = null;
    setDragged(task);
    moveTo(slot);
  }
  function drop({ active, activatorEvent }: DragEndEvent) {
    const pointer = activatorEvent instanceof PointerEvent && released.current;
    // After a fast movement, the pointer is already beyond the last collision.
    const slot =
      pointer && lastCollision.current
        ? slotOnRelease(lastCollision.current, pointer)
        : target.current;
    const task = taskOf(active);
    const times = slot && rescheduledTimes(task, slot, draggedFrom.current);
    if (times) onReschedule(task, times);
    finish();
  }
  function finish() {
    moveTo(null);
    setDragged(null);
  }
  const announcements: Announcements = {
    onDragStart: ({ active }) => `${taskOf(active).title} lifted.`,
    onDragOver: () => (target.current ? slotInWords(target.current) : undefined),
    onDragEnd: () => "Dropped.",
    onDragCancel: () => "It stays where it was.",
  };

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={(collision) => {
        lastCollision.current = collision;
        const slot = slotUnder(collision);
        return slot ? [{ id: slot }] : [];
      }}
      // Don't scroll up to the first hours while the user aims at the all-day row, which is always visible.
      autoScroll={{ canScroll: () => !(target.current && isAllDaySlot(target.current)) }}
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
      <DragOverlay dropAnimation={null} className="hv-dragged pointer-events-none">
        {dragged && renderCopy(dragged)}
      </DragOverlay>
    </DndContext>
  );
}

const elementOf = (slot: string) => document.querySelector<HTMLElement>(`[data-slot="${slot}"]`);

const taskOf = ({ data }: Active): ShownTask => data.current?.task;

/** Returns the last `pointerup` event. It is captured, so that it is known when the drag ends. */
function useLastPointerUp() {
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

function slotOnRelease(last: Collision, { clientX: x, clientY: y }: PointerEvent): string | null {
  const { pointerCoordinates, collisionRect } = last;
  const top = collisionRect.top + y - (pointerCoordinates?.y ?? y);
  return slotUnder({
    ...last,
    pointerCoordinates: { x, y },
    collisionRect: { ...collisionRect, top },
  });
}

function slotInWords(slot: string): string {
  const day = { weekday: "long", month: "long", day: "numeric" } as const;
  const hour = slot.split("|")[1];
  const time = Number.isNaN(Number(hour ?? "-")) ? {} : ({ hour: "numeric" } as const);
  return dateInWords(startOfSlot(slot), { ...day, ...time });
}

/** Returns the visible slot under the pointer. During a drag by keyboard, this is the slot under the entry's corner. */
function slotUnder({ active, pointerCoordinates, collisionRect }: Collision): string | null {
  const { x, y } = pointerCoordinates ?? { x: collisionRect.left + 8, y: collisionRect.top + 8 };
  const found = document.elementsFromPoint(x, y) as HTMLElement[];
  const element = found.find(({ dataset }) => dataset.slot);
  const slot = element?.dataset.slot;
  if (!slot) return null;
  const minutes: number | undefined = active.data.current?.minutes;
  if (!pointerCoordinates || minutes === undefined) return slot;
  return slotOfStart(slot, element.getBoundingClientRect(), collisionRect.top, minutes);
}

/** A long entry can be grabbed anywhere. So not the hour under the pointer counts, but that of the entry's start. */
function slotOfStart(slot: string, rect: DOMRect, top: number, minutes: number): string {
  const [day = "", hour] = slot.split("|");
  if (Number.isNaN(Number(hour))) return slot;
  const hours = (top - rect.top) / rect.height - minutes / 60;
  return hourSlot(day, Math.min(23, Math.max(0, Number(hour) + Math.round(hours))));
}
