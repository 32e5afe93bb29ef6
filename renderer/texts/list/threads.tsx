/** The conversations of a tab. Only those in sight are drawn. */
import { useVirtualizer } from "@tanstack/react-virtual";
import { useRef } from "react";
import type { SmsThread } from "../../../bridge/contract/texts.ts";
import { classes } from "../../ui/classes.ts";
import { relativeTimeText } from "../../ui/dates.ts";
import { Bone } from "../../ui/loading.tsx";
import { CountBadge } from "../../ui/pill.tsx";
import type { Load } from "../../ui/use-load.ts";
import { threadName } from "../name.ts";
import { OtherSide } from "../other-side.tsx";
import type { ThreadTab } from "./tabs.ts";

interface ThreadListProps {
  threads: readonly SmsThread[];
  state: Load<SmsThread[]>;
  tab: ThreadTab;
  search: string;
  selected: SmsThread | null;
  onSelect: (threadKey: string) => void;
}

const ROW_HEIGHT = 64;

export function ThreadList(props: ThreadListProps) {
  const { threads, state, tab, search, selected, onSelect } = props;
  const frame = useRef<HTMLDivElement>(null);
  const lines = useVirtualizer({
    count: threads.length,
    getScrollElement: () => frame.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 6,
  });
  if (state.state === "loading") return <Loading />;
  if (state.state === "failed") {
    return (
      <p role="alert" className="px-(--content-inset) py-3 text-second">
        The conversations didn’t load ({state.error}).{" "}
        <button type="button" onClick={state.reload} className="font-medium text-ink">
          Try again
        </button>
      </p>
    );
  }
  const words = wordsFor(tab, search, threads.length === 0);
  return (
    <div ref={frame} className="min-h-0 flex-1 overflow-y-auto border-line border-t">
      {words && <p className="px-(--content-inset) py-3 text-muted text-small">{words}</p>}
      <ul className="relative" style={{ height: lines.getTotalSize() }}>
        {lines.getVirtualItems().map(({ index, start }) => {
          const thread = threads[index] as SmsThread;
          return (
            <li
              key={thread.thread_key}
              style={{ height: ROW_HEIGHT, transform: `translateY(${start}px)` }}
              className="absolute inset-x-0"
            >
              <ThreadRow
                thread={thread}
                isOpen={thread.thread_key === selected?.thread_key}
                onSelect={() => onSelect(thread.thread_key)}
              />
            </li>
          );
        })}
      </ul>
    </div>
  );
}

function wordsFor(tab: ThreadTab, search: string, isEmpty: boolean): string | null {
  if (isEmpty && search) return `No threads match "${search}".`;
  if (tab === "mass" && !search) {
    return isEmpty
      ? "No unanswered campaign or Bulk texts."
      : "Campaign and Bulk texts stay out of your list until the person replies. These are the ones nobody has answered.";
  }
  if (!isEmpty) return null;
  if (tab === "conversations") {
    return 'No two-way conversations yet — switch to "No reply" to see outbound-only threads.';
  }
  return tab === "sent" ? "No outbound-only threads." : null;
}

interface ThreadRowProps {
  thread: SmsThread;
  isOpen: boolean;
  onSelect: () => void;
}

function ThreadRow({ thread, isOpen, onSelect }: ThreadRowProps) {
  const isUnread = thread.unread_count > 0;
  return (
    <button
      type="button"
      aria-current={isOpen}
      onClick={onSelect}
      className={classes(
        "relative flex size-full items-center gap-3 border-line border-b pr-4 pl-(--content-inset) text-left outline-offset-[-2px] transition-colors max-lg:pl-4",
        isOpen
          ? "bg-accent-soft before:absolute before:top-4 before:left-0 before:h-8 before:w-0.75 before:rounded-r-sm before:bg-accent"
          : "hover:bg-quiet",
      )}
    >
      <OtherSide thread={thread} />
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-3">
          <span className={classes("min-w-0 flex-1 truncate", isUnread && "font-semibold")}>
            {threadName(thread)}
          </span>
          <span className="shrink-0 text-muted text-small">
            {relativeTimeText(thread.last_sent_at)}
          </span>
        </span>
        <span className="flex items-center gap-2">
          <span className={classes("min-w-0 flex-1 truncate", !isUnread && "text-muted")}>
            {thread.last_direction === "outbound" && "You: "}
            {thread.last_body}
          </span>
          {isUnread && <CountBadge count={thread.unread_count} />}
          {!isUnread && !thread.contact_id && (
            <span className="shrink-0 rounded-full bg-fill px-2 font-medium text-[11.5px] text-second">
              Not a contact
            </span>
          )}
        </span>
      </span>
    </button>
  );
}

const Loading = () => (
  <div role="status" aria-label="Loading" className="border-line border-t">
    {Array.from({ length: 8 }, (_, index) => (
      <div
        key={index}
        className="flex h-16 items-center gap-3 border-line border-b px-(--content-inset)"
      >
        <Bone className="size-9 rounded-full" />
        <div className="flex flex-1 flex-col gap-2">
          <Bone className="h-2 w-1/2" />
          <Bone className="h-2 w-3/4" />
        </div>
      </div>
    ))}
  </div>
);
