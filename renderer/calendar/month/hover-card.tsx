/**
 * Shows details of the entry under the pointer. All entries of the month share one card, because there may be hundreds.
 */
import { type PointerEvent, type ReactNode, useEffect, useRef, useState } from "react";
import type { ShownTask } from "../../records/projected-task.ts";
import { colourOf, TASK_KIND_LABELS, timeSpan } from "../../tasks/index.ts";
import { classes } from "../../ui/classes.ts";
import { dateInWords } from "../../ui/dates.ts";
import { FLOAT_CLASS } from "../../ui/menu.tsx";

interface HoveredTask {
  task: ShownTask;
  /** The position of its chip in the window. */
  rect: DOMRect;
}

const DELAY_MS = 350;
const WIDTH_PX = 264;
/** If there is less room below the entry, the card is shown above it. */
const MIN_ROOM_PX = 200;

/** Put the `listeners` on the element that contains the entries, and the `card` anywhere inside it. */
export function useTaskHoverCard(tasksByDate: ReadonlyMap<string, ShownTask[]>) {
  const [shown, setShown] = useState<HoveredTask | null>(null);
  const hovered = useRef<{ timer: number; id?: string }>({ timer: 0 });
  useEffect(() => () => clearTimeout(hovered.current.timer), []);

  function hover(chip: HTMLElement | null) {
    const id = chip?.dataset.entry;
    if (id === hovered.current.id) return;
    clearTimeout(hovered.current.timer);
    setShown(null);
    const day = chip?.closest<HTMLElement>("[data-slot]")?.dataset.slot ?? "";
    const task = tasksByDate.get(day)?.find((entry) => entry.id === id);
    const show = () => task && chip && setShown({ task, rect: chip.getBoundingClientRect() });
    hovered.current = { id, timer: id ? window.setTimeout(show, DELAY_MS) : 0 };
  }
  const listeners = {
    onPointerOver: ({ target, buttons }: PointerEvent) =>
      hover(buttons ? null : (target as HTMLElement).closest<HTMLElement>("[data-entry]")),
    onPointerLeave: () => hover(null),
    onPointerDown: () => hover(null),
  };
  const card: ReactNode = shown && <TaskHoverCard {...shown} />;
  return { listeners, card };
}

const DAY = { weekday: "short", month: "short", day: "numeric" } as const;

function TaskHoverCard({ task, rect }: HoveredTask) {
  const { kind, title, is_done, due_at, location, contact_name, notes } = task;
  const isLow = rect.bottom > window.innerHeight - MIN_ROOM_PX;
  return (
    <div
      style={{
        width: WIDTH_PX,
        left: Math.min(rect.left, window.innerWidth - WIDTH_PX - 8),
        ...(isLow ? { bottom: window.innerHeight - rect.top + 4 } : { top: rect.bottom + 4 }),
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
