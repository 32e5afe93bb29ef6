import { Paperclip } from "lucide-react";
import type { EmailThread } from "../../../../bridge/contract/email.ts";
import { threadRowClass } from "../../../records/messages/threads/rows.tsx";
import { Avatar } from "../../../ui/avatar.tsx";
import { Checkbox } from "../../../ui/choice.tsx";
import { classes } from "../../../ui/classes.ts";
import { formatDateText, formatRelativeTime } from "../../../ui/dates.ts";
import { CountBadge, StatusPill } from "../../../ui/pill.tsx";
import { initialsFor, senderName } from "../../message/addresses.ts";
import { formatMoment } from "../../message/tracking.tsx";
import { isThreadUnread } from "../read-state.ts";

interface InboxThreadRowProps {
  thread: EmailThread;
  tabIndex: number;
  isOpen: boolean;
  isSelected: boolean;
  /** The beginning of the email. Undefined if this row shows none, empty while it loads. */
  snippet?: string;
  /** The address of the mailbox, if the list shows several mailboxes. */
  mailbox?: string;
  onOpen: () => void;
  onSelect: (withShift: boolean) => void;
}

const PREFIXES: Record<string, string | undefined> = {
  scheduled: "[Scheduled] ",
  "outbox-failed": "[Send failed] ",
  drafts: "[Draft] ",
};

export function InboxThreadRow(props: InboxThreadRowProps) {
  const { thread, tabIndex, isOpen, isSelected, snippet, mailbox, onOpen, onSelect } = props;
  const { from_address, from_name, recipient, subject, message_count } = thread;
  const isUnread = isThreadUnread(thread);
  const strong = isUnread && "font-semibold";
  const badges = <Badges thread={thread} />;
  const hasSnippet = snippet !== undefined;
  return (
    <div className="group relative size-full">
      <button
        type="button"
        tabIndex={tabIndex}
        aria-current={isOpen}
        onClick={onOpen}
        className={classes(
          threadRowClass(isOpen),
          isSelected && "bg-accent-soft hover:bg-accent-soft",
        )}
      >
        <span className="size-9 shrink-0" />
        <span className="min-w-0 flex-1">
          <span className="flex items-baseline gap-3">
            <span title={from_address ?? undefined} className="min-w-0 flex-1 truncate">
              {PREFIXES[thread.folder]}
              <span className={classes(strong)}>{senderName(thread)}</span>
              {recipient && <span className="text-muted"> to {recipient}</span>}
              {message_count > 1 && (
                <span className="text-muted text-small"> ({message_count})</span>
              )}
            </span>
            <span className="shrink-0 text-second text-small">{timeOf(thread)}</span>
          </span>
          <span className="flex items-center gap-2">
            <span className={classes("min-w-0 flex-1 truncate", strong)}>
              {subject || "(no subject)"}
            </span>
            {!hasSnippet && !mailbox && badges}
          </span>
          {hasSnippet && (
            <span className="flex h-5 items-center gap-2 text-small">
              <span className="min-w-0 flex-1 truncate text-muted">
                {snippet.replace(/\s+/g, " ").trim()}
              </span>
              {!mailbox && badges}
            </span>
          )}
          {mailbox && (
            <span className="flex h-4 items-center gap-2 text-small">
              <span title={`In ${mailbox}`} className="min-w-0 flex-1 truncate text-muted">
                {mailbox}
              </span>
              {badges}
            </span>
          )}
        </span>
      </button>
      <SelectBox
        tabIndex={tabIndex}
        isSelected={isSelected}
        onSelect={onSelect}
        initials={initialsFor(from_name, from_address)}
        seed={from_name || from_address || "?"}
        className={hasSnippet ? "top-2.5" : "inset-y-0 my-auto"}
      />
    </div>
  );
}

interface SelectBoxProps extends Pick<InboxThreadRowProps, "tabIndex" | "isSelected" | "onSelect"> {
  initials: string;
  seed: string;
  className: string;
}

/** Shows the sender's picture, which turns into a checkbox when it is hovered or has the focus. */
const SelectBox = ({
  tabIndex,
  isSelected,
  onSelect,
  initials,
  seed,
  className,
}: SelectBoxProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the box inside is the control
  <label
    className={classes(
      "absolute left-(--content-inset) flex size-9 items-center justify-center",
      className,
    )}
  >
    <Avatar
      size={36}
      initials={initials}
      seed={seed}
      className={classes(
        "absolute group-has-[input:focus-visible]:invisible group-hover:invisible",
        isSelected && "invisible",
      )}
    />
    <Checkbox
      shape="circle"
      tabIndex={tabIndex}
      checked={isSelected}
      aria-label={isSelected ? "Deselect conversation" : "Select conversation"}
      onChange={() => {}}
      onClick={(event) => onSelect(event.shiftKey)}
      className={classes(
        !isSelected && "opacity-0 focus-within:opacity-100 group-hover:opacity-100",
      )}
    />
  </label>
);

function timeOf({ folder, scheduled_send_at, received_at }: EmailThread): string {
  if (folder === "scheduled" && scheduled_send_at) return `→ ${formatMoment(scheduled_send_at)}`;
  return formatRelativeTime(received_at).replace(" ago", "");
}

function Badges({ thread }: { thread: EmailThread }) {
  const { folder, scheduled_send_at: due, has_attachments, unread_count } = thread;
  return (
    <>
      {folder === "scheduled" && (
        <span title={due ? `Sends ${new Date(due).toLocaleString()}` : "Waiting to send"}>
          <StatusPill>{due ? `Sends ${formatDateText(due, "p")}` : "Queued"}</StatusPill>
        </span>
      )}
      {folder === "outbox-failed" && (
        <span title="The server could not send this. Open it — the reason is at the end of the message.">
          <StatusPill tone="danger">Failed</StatusPill>
        </span>
      )}
      {has_attachments === 1 && (
        <Paperclip size={14} aria-label="Has attachments" className="shrink-0 text-second" />
      )}
      {isThreadUnread(thread) && <CountBadge onSheet count={Math.max(1, unread_count)} />}
    </>
  );
}
