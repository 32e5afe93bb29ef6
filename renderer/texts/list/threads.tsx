import type { SmsThread } from "../../../bridge/contract/texts.ts";
import {
  ThreadRows,
  ThreadsLoading,
  threadRowClass,
} from "../../records/messages/threads/rows.tsx";
import { classes } from "../../ui/classes.ts";
import { formatRelativeTime } from "../../ui/dates.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { CountBadge } from "../../ui/pill.tsx";
import type { Load } from "../../ui/use-load.ts";
import { ThreadAvatar } from "../thread-avatar.tsx";
import { threadName } from "../thread-name.ts";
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
  if (state.state === "loading") return <ThreadsLoading height={ROW_HEIGHT} />;
  if (state.state === "failed") {
    return (
      <FailureLine onRetry={state.reload} className="px-(--content-inset) py-3 text-danger">
        The conversations didn’t load ({state.error}).
      </FailureLine>
    );
  }
  const note = noteFor(tab, search, threads.length === 0);
  return (
    <ThreadRows
      threads={threads}
      keyOf={({ thread_key }) => thread_key}
      height={ROW_HEIGHT}
      openKey={selected?.thread_key ?? null}
      before={note && <p className="px-(--content-inset) py-3 text-muted text-small">{note}</p>}
    >
      {(thread, tabIndex) => (
        <ThreadRow
          thread={thread}
          tabIndex={tabIndex}
          isOpen={thread.thread_key === selected?.thread_key}
          onSelect={() => onSelect(thread.thread_key)}
        />
      )}
    </ThreadRows>
  );
}

function noteFor(tab: ThreadTab, search: string, isEmpty: boolean): string | null {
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
  tabIndex: number;
  isOpen: boolean;
  onSelect: () => void;
}

function ThreadRow({ thread, tabIndex, isOpen, onSelect }: ThreadRowProps) {
  const isUnread = thread.unread_count > 0;
  return (
    <button
      type="button"
      tabIndex={tabIndex}
      aria-current={isOpen}
      onClick={onSelect}
      className={threadRowClass(isOpen)}
    >
      <ThreadAvatar thread={thread} />
      <span className="min-w-0 flex-1">
        <span className="flex items-baseline gap-3">
          <span className={classes("min-w-0 flex-1 truncate", isUnread && "font-semibold")}>
            {threadName(thread)}
          </span>
          <span className="shrink-0 text-muted text-small">
            {formatRelativeTime(thread.last_sent_at)}
          </span>
        </span>
        <span className="flex items-center gap-2">
          <span className={classes("min-w-0 flex-1 truncate", !isUnread && "text-muted")}>
            {thread.last_direction === "outbound" && "You: "}
            {thread.last_body || "Attachment"}
          </span>
          {isUnread && <CountBadge onSheet count={thread.unread_count} />}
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
