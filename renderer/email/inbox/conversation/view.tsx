import { ArrowDown, Reply } from "lucide-react";
import { useCallback, useLayoutEffect, useRef, useState } from "react";
import type { EmailMessage, EmailThread } from "../../../../bridge/contract/email.ts";
import { MAX_MESSAGES } from "../../../../domain/api/email.ts";
import { SecondaryButton } from "../../../ui/button.tsx";
import { classes } from "../../../ui/classes.ts";
import { countOf } from "../../../ui/counts.ts";
import { EmailMessageCard } from "../../message/card.tsx";
import { formatMoment } from "../../message/tracking.tsx";
import { replyRecipientName } from "../compose-options.ts";
import type { FolderView } from "../folders.ts";
import { type ConversationActions, ConversationHeader } from "./header.tsx";
import { isUnread } from "./use-messages.ts";
import { useReadMarks } from "./use-read-marks.ts";

interface ConversationViewProps extends ConversationActions {
  /** At least one, the newest last. */
  messages: readonly EmailMessage[];
  /** How many emails have arrived that aren't shown yet. */
  newCount: number;
  onShowNew: () => void;
  onAllRead: () => void;
  /** The conversation's entry in the list, if it has loaded. */
  thread: EmailThread | undefined;
  view: FolderView;
  /** The address that a reply comes from. */
  ownAddress: string | undefined;
  onBack: () => void;
}

/** With more emails, the conversation is scrolled to the first unread one, or to the latest if all are read. */
const SHORT_LENGTH = 4;

export function ConversationView(props: ConversationViewProps) {
  const { messages, newCount, onShowNew, onAllRead, thread, view, ...actions } = props;
  const last = messages.at(-1) as EmailMessage;
  const [shown, setShown] = useState(messages);
  const [expanded, setExpanded] = useState(() => unreadIds(messages));
  const [scrollsTo, setScrollsTo] = useState(() =>
    messages.length > SHORT_LENGTH ? (messages.find(isUnread) ?? last).id : undefined,
  );
  if (shown !== messages) {
    setShown(messages);
    const shownIds = new Set(shown.map(({ id }) => id));
    const firstNew = messages.find((message) => isUnread(message) && !shownIds.has(message.id));
    if (firstNew) setScrollsTo(firstNew.id);
    // When another email arrives, those that were expanded stay so.
    setExpanded(expanded.union(unreadIds(messages)).union(new Set([shown.at(-1)?.id ?? ""])));
  }
  const toggle = useCallback(
    (id: string) => setExpanded((now) => now.symmetricDifference(new Set([id]))),
    [],
  );
  const start = useRef<HTMLLIElement>(null);
  useLayoutEffect(() => {
    start.current?.scrollIntoView({ block: "start" });
  }, [scrollsTo]);
  const list = useRef<HTMLUListElement>(null);
  useReadMarks(list, last.thread_id, messages, onAllRead);

  const folder = thread?.folder ?? last.folder;
  const isFailed = folder === "outbox-failed";
  const isPending = isFailed || folder === "scheduled" || view === "scheduled";
  return (
    <>
      <ConversationHeader
        {...actions}
        subject={last.subject}
        line={statusLine(props, isFailed, isPending)}
        state={isFailed ? "failed" : isPending ? "pending" : "sent"}
        isArchived={folder === "archive"}
      />
      <ul ref={list} className="min-h-0 flex-1 overflow-y-auto">
        {messages.length === MAX_MESSAGES && (
          <li className="py-3 text-center text-muted text-small">
            Only the latest {MAX_MESSAGES} emails show here.
          </li>
        )}
        {messages.map((message) => (
          <li
            key={message.id}
            ref={message.id === scrollsTo ? start : undefined}
            data-unread={message.is_read ? undefined : message.id}
            className={classes(
              // Leaves room below the last email, so that it can be scrolled to the top.
              message === last ? scrollsTo && "min-h-full" : "border-line border-b",
              // Expanded ones need their real height, because the user would otherwise be scrolled to a wrong place.
              message !== last &&
                !expanded.has(message.id) &&
                "[contain-intrinsic-block-size:auto_53px] [content-visibility:auto]",
            )}
          >
            <EmailMessageCard
              message={message}
              last={message === last}
              expanded={message === last || expanded.has(message.id)}
              onToggle={toggle}
            />
          </li>
        ))}
      </ul>
      {newCount > 0 && (
        <SecondaryButton icon={ArrowDown} onClick={onShowNew} className="mt-3 self-center">
          {newCount === 1 ? "New email" : `${newCount} new emails`}
        </SecondaryButton>
      )}
      {!isPending && (
        <ReplyBox
          messages={messages}
          ownAddress={props.ownAddress ?? "your mailbox"}
          onReply={() => actions.onReply("reply")}
        />
      )}
    </>
  );
}

const unreadIds = (messages: readonly EmailMessage[]): ReadonlySet<string> =>
  new Set(messages.filter(isUnread).map(({ id }) => id));

function statusLine(
  { messages, thread }: ConversationViewProps,
  isFailed: boolean,
  isPending: boolean,
): string {
  if (isFailed) return "Could not be sent — the reason is at the end of the message.";
  if (!isPending) return countOf(messages.length, "message");
  const due = thread?.scheduled_send_at ?? messages.at(-1)?.scheduled_send_at;
  return due ? `Sends ${formatMoment(due)}` : "Waiting to send";
}

interface ReplyBoxProps {
  messages: readonly EmailMessage[];
  ownAddress: string;
  onReply: () => void;
}

function ReplyBox({ messages, ownAddress, onReply }: ReplyBoxProps) {
  const name = replyRecipientName(messages).split(/[ ,@]/)[0] || "them";
  return (
    <button
      type="button"
      onClick={onReply}
      className="mt-3 mb-6 flex shrink-0 flex-col gap-3 rounded-md border border-edge px-3 py-2 text-left text-muted transition-colors hover:border-edge-strong"
    >
      <span>Reply to {name}…</span>
      <span className="flex min-w-0 items-center gap-2">
        <Reply size={14} className="shrink-0 text-second" />
        <span className="font-medium text-second">Reply</span>
        <span className="ml-1 truncate text-second text-small">From {ownAddress}</span>
      </span>
    </button>
  );
}
