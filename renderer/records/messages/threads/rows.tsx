/**
 * The rows of a list of conversations. Renders only the visible ones. The arrow keys move between rows, and Tab moves
 * on to the open conversation.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { type KeyboardEvent, type ReactNode, useRef, useState } from "react";
import { classes } from "../../../ui/classes.ts";
import { Bone } from "../../../ui/loading.tsx";

interface ThreadRowsProps<Thread> {
  threads: readonly Thread[];
  keyOf: (thread: Thread) => string;
  height: number;
  /** The key of the open conversation. */
  openKey: string | null;
  /** Shown above and below the rows, and scrolled with them. */
  before?: ReactNode;
  after?: ReactNode;
  /** Set `tabIndex` on every button and link in the row. */
  children: (thread: Thread, tabIndex: number) => ReactNode;
}

export function ThreadRows<Thread>(props: ThreadRowsProps<Thread>) {
  const { threads, keyOf, height, openKey, before, after, children } = props;
  const frame = useRef<HTMLDivElement>(null);
  const lines = useVirtualizer({
    count: threads.length,
    getScrollElement: () => frame.current,
    estimateSize: () => height,
    overscan: 6,
  });
  const [lastKey, setLastKey] = useState<string | null>(null);
  const drawn = lines.getVirtualItems().map(({ index, start }) => {
    const thread = threads[index] as Thread;
    return { thread, start, key: keyOf(thread) };
  });
  const isDrawn = (wanted: string | null) => drawn.some(({ key }) => key === wanted);
  const tabStopKey = [lastKey, openKey].find(isDrawn) ?? drawn[0]?.key;
  return (
    <div ref={frame} className="min-h-0 flex-1 overflow-y-auto border-line border-t">
      {before}
      <ul className="relative" style={{ height: lines.getTotalSize() }} onKeyDown={focusNeighbour}>
        {drawn.map(({ thread, start, key }) => (
          <li
            key={key}
            style={{ height, transform: `translateY(${start}px)` }}
            className="absolute inset-x-0"
            onFocus={() => setLastKey(key)}
          >
            {children(thread, key === tabStopKey ? 0 : -1)}
          </li>
        ))}
      </ul>
      {after}
    </div>
  );
}

/** The next row always exists, because some rows outside the visible area are rendered too. */
function focusNeighbour(event: KeyboardEvent): void {
  const from = event.target as HTMLElement;
  const row = from.closest("li");
  const next = {
    ArrowDown: row?.nextElementSibling,
    ArrowUp: row?.previousElementSibling,
  }[event.key];
  if (!next) return;
  event.preventDefault();
  next.querySelector<HTMLElement>(from.localName)?.focus();
}

export const threadRowClass = (isOpen: boolean): string =>
  classes(
    "relative flex size-full items-center gap-3 border-line border-b pr-4 pl-(--content-inset) text-left outline-offset-[-2px] transition-colors max-lg:pl-4",
    isOpen
      ? "bg-accent-soft before:absolute before:inset-y-0 before:left-0 before:my-auto before:h-8 before:w-0.75 before:rounded-r-sm before:bg-accent"
      : "hover:bg-quiet",
  );

export const ThreadsLoading = ({ height }: { height: number }) => (
  <div role="status" aria-label="Loading…" className="animate-breathe border-line border-t">
    {Array.from({ length: 8 }, (_, index) => (
      <div
        key={index}
        style={{ height }}
        className="flex items-center gap-3 border-line border-b px-(--content-inset) max-lg:px-4"
      >
        <Bone className="size-9 rounded-full" />
        <div className="flex flex-1 flex-col gap-2">
          <Bone className="h-2 w-1/2 rounded-sm" />
          <Bone className="h-2 w-3/4 rounded-sm" />
        </div>
      </div>
    ))}
  </div>
);
