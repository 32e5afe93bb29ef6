/** Tells more of the entry on which the pointer rests. One card serves a month's hundreds of them. */
import { type PointerEvent, type ReactNode, useEffect, useRef, useState } from "react";
import type { ShownTask } from "../../records/projected-task.ts";
import { colourOf, TASK_KIND_LABELS, timeSpan } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { dateInWords } from "../../ui/dates.ts";
import { FLOAT_CLASS } from "../../ui/menu.tsx";

interface Shown {
  task: ShownTask;
  /** Of the entry. */
  place: DOMRect;
}

const REST = 350;
const WIDTH = 264;
/** Less than this below the entry, and the card stands above it. */
const ROOM = 200;

/** `listeners` belong to what holds the entries, and the card stands anywhere inside. */
export function useTaskHoverCard(tasksByDate: ReadonlyMap<string, ShownTask[]>) {
  const [shown, setShown] = useState<Shown | null>(null);
  const rested = useRef<{ timer: number; id?: string }>({ timer: 0 });
  useEffect(() => () => clearTimeout(rested.current.timer), []);

  function restOn(chip: HTMLElement | null) {
    const id = chip?.dataset.entry;
    if (id === rested.current.id) return;
    clearTimeout(rested.current.timer);
    setShown(null);
    const day = chip?.closest<HTMLElement>("[data-place]")?.dataset.place ?? "";
    const task = tasksByDate.get(day)?.find((one) => one.id === id);
    const show = () => task && chip && setShown({ task, place: chip.getBoundingClientRect() });
    rested.current = { id, timer: id ? window.setTimeout(show, REST) : 0 };
  }
  const listeners = {
    onPointerOver: ({ target, buttons }: PointerEvent) =>
      restOn(buttons ? null : (target as HTMLElement).closest<HTMLElement>("[data-entry]")),
    onPointerLeave: () => restOn(null),
    onPointerDown: () => restOn(null),
  };
  const card: ReactNode = shown && <TaskHoverCard {...shown} />;
  return { listeners, card };
}

const DAY = { weekday: "short", month: "short", day: "numeric" } as const;

function TaskHoverCard({ task, place }: Shown) {
  const { kind, title, is_done, due_at, location, contact_name, notes } = task;
  const isLow = place.bottom > window.innerHeight - ROOM;
  return (
    <div
      style={{
        width: WIDTH,
        left: Math.min(place.left, window.innerWidth - WIDTH - 8),
        ...(isLow ? { bottom: window.innerHeight - place.top + 4 } : { top: place.bottom + 4 }),
      }}
      className={classes(
        FLOAT_CLASS,
        "pointer-events-none fixed flex flex-col gap-0.5 px-3! py-2.5! text-second! text-small!",
      )}
    >
      <span className="flex items-center gap-2">
        <span style={{ background: colourOf(task) }} className="size-2 rounded-full" />
        {TASK_KIND_LABELS[kind]}
        {"is_virtual" in task && " · recurring (projected)"}
      </span>
      <strong
        className={classes(
          "text-lead [overflow-wrap:anywhere]",
          is_done ? "text-muted line-through" : "text-ink",
        )}
      >
        {title}
      </strong>
      {due_at && (
        <span>
          {dateInWords(due_at, DAY)} · {timeSpan(task)}
        </span>
      )}
      {location && <span>{location}</span>}
      {contact_name && <span>with {contact_name}</span>}
      {notes && (
        <span className="mt-1.5 line-clamp-4 whitespace-pre-line border-line border-t pt-2">
          {notes}
        </span>
      )}
    </div>
  );
}
