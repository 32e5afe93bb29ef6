/** An open conversation: its e-mails from the oldest to the latest, and the way to answer. */
import { Reply } from "lucide-react";
import { useCallback, useLayoutEffect, useRef, useState } from "react";
import type { EmailMessage, EmailThread } from "../../../../bridge/contract/email.ts";
import { MOST_MESSAGES } from "../../../../domain/api/email.ts";
import { classes } from "../../../ui/classes.ts";
import { countOf } from "../../../ui/counts.ts";
import { EmailMessageCard } from "../../message/card.tsx";
import { formatMoment } from "../../message/tracking.tsx";
import type { FolderView } from "../folders.ts";
import { answeredName } from "../letters.ts";
import { type ConversationActions, ConversationHeader } from "./header.tsx";

interface ConversationViewProps extends ConversationActions {
  /** At least one; the last is the latest. */
  messages: readonly EmailMessage[];
  /** Its row in the list, if it is there. */
  thread: EmailThread | undefined;
  view: FolderView;
  /** That an answer comes from. */
  ownAddress: string | undefined;
  onBack: () => void;
}

/** With more of them, the first that is to be read begins at the top, or else the latest. */
const FEW = 4;

export function ConversationView(props: ConversationViewProps) {
  const { messages, thread, view, ownAddress = "your mailbox", ...actions } = props;
  const last = messages.at(-1) as EmailMessage;
  const [shown, setShown] = useState(messages);
  const [expanded, setExpanded] = useState(() => toRead(messages));
  if (shown !== messages) {
    setShown(messages);
    // What was open stays so when another letter comes.
    setExpanded(expanded.union(toRead(messages)).union(new Set([shown.at(-1)?.id ?? ""])));
  }
  const [firstToRead] = useState(() => messages.find(isToRead) ?? last);
  const toggle = useCallback(
    (id: string) => setExpanded((now) => now.symmetricDifference(new Set([id]))),
    [],
  );
  const start = useRef<HTMLLIElement>(null);
  const isLong = messages.length > FEW;
  useLayoutEffect(() => {
    if (isLong) start.current?.scrollIntoView({ block: "start" });
  }, [isLong]);

  const folder = thread?.folder ?? last.folder;
  const isFailed = folder === "outbox-failed";
  const isPending = isFailed || folder === "scheduled" || view === "scheduled";
  return (
    <>
      <ConversationHeader
        {...actions}
        subject={last.subject}
        line={lineOf(props, isFailed, isPending)}
        state={isFailed ? "failed" : isPending ? "pending" : "sent"}
        isArchived={folder === "archive"}
      />
      <ul className="min-h-0 flex-1 overflow-y-auto">
        {messages.length === MOST_MESSAGES && (
          <li className="py-3 text-center text-muted text-small">
            Only the latest {MOST_MESSAGES} emails show here.
          </li>
        )}
        {messages.map((message) => (
          <li
            key={message.id}
            ref={message.id === firstToRead.id ? start : undefined}
            className={classes(
              message === last
                ? isLong && "min-h-full"
                : "border-line border-b [contain-intrinsic-block-size:auto_53px] [content-visibility:auto]",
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
      {!isPending && (
        <ReplyBox
          messages={messages}
          ownAddress={ownAddress}
          onReply={() => actions.onReply("reply")}
        />
      )}
    </>
  );
}

const isToRead = ({ direction, is_read }: EmailMessage) => direction === "inbound" && !is_read;

/** They count as read once they are here, so they are open. */
const toRead = (messages: readonly EmailMessage[]): ReadonlySet<string> =>
  new Set(messages.filter(isToRead).map(({ id }) => id));

function lineOf(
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
  const name = answeredName(messages).split(/[ ,@]/)[0] || "them";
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
