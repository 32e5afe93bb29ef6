import { CheckCheck, ChevronDown, UsersRound } from "lucide-react";
import type { EmailThread } from "../../../../bridge/contract/email.ts";
import { ColumnHeading, RefreshButton } from "../../../records/messages/threads/column.tsx";
import { ThreadTab, ThreadTabList } from "../../../records/messages/threads/tabs.tsx";
import { IconButton } from "../../../ui/button.tsx";
import { SearchInput } from "../../../ui/input.tsx";
import { Menu } from "../../../ui/menu.tsx";
import { type Inbox, markThreads } from "../actions.ts";
import { countBeside, type FolderView, INBOX_FOLDERS } from "../folders.ts";
import type { Mailboxes } from "../mailboxes.ts";
import { isThreadUnread } from "../read-state.ts";

interface InboxHeadingProps {
  inbox: Inbox;
  view: FolderView;
  /** The conversations of the view, or null while they load. */
  shown: readonly EmailThread[] | null;
  onCheck: () => Promise<void>;
  onBulk: () => void;
  onNew: () => void;
}

export function InboxHeading(props: InboxHeadingProps) {
  const { inbox, view, shown, onCheck, onBulk, onNew } = props;
  const unread = (shown ?? []).filter(isThreadUnread).map(({ thread_id }) => thread_id);
  return (
    <ColumnHeading
      title="Email"
      count={
        unread.length > 0
          ? `${unread.length.toLocaleString()} unread`
          : shown?.length.toLocaleString()
      }
      onNew={onNew}
    >
      {unread.length > 0 && view !== "archive" && view !== "scheduled" && (
        <IconButton
          icon={CheckCheck}
          label="Mark all read"
          title="Mark every conversation in this view read"
          onClick={() => markThreads(inbox, unread, true)}
        />
      )}
      <RefreshButton
        label="Check for new mail"
        title="Check your mailboxes for new mail now"
        onRefresh={onCheck}
      />
      <IconButton
        icon={UsersRound}
        label="Bulk email"
        title="Email many people at once"
        onClick={onBulk}
      />
    </ColumnHeading>
  );
}

interface InboxSearchProps {
  search: string;
  onSearch: (text: string) => void;
  mailboxes: Mailboxes;
}

export const InboxSearch = ({ search, onSearch, mailboxes }: InboxSearchProps) => (
  <div className="flex items-center gap-3">
    <SearchInput
      data-search-input
      aria-label="Search mail"
      placeholder="Search mail"
      value={search}
      onChange={(event) => onSearch(event.target.value)}
      className="min-w-0 flex-1"
    />
    {mailboxes.all.length > 1 && <MailboxPicker {...mailboxes} />}
  </div>
);

function MailboxPicker({ all, chosen, choose }: Mailboxes) {
  const name = chosen ? (all.find(({ id }) => id === chosen)?.email ?? "Mailbox") : "All inboxes";
  return (
    <Menu
      align="end"
      trigger={
        <button
          type="button"
          aria-label={`Mailbox: ${name}`}
          title={name}
          className="flex min-w-0 max-w-[40%] items-center gap-1 rounded-sm font-medium hover:text-accent-ink"
        >
          <span className="truncate">{name}</span>
          <ChevronDown size={12} className="shrink-0" />
        </button>
      }
      items={[
        { label: "All inboxes", checked: chosen === "", onClick: () => choose("") },
        ...all.map(({ id, email, last_sync_error, send_error }) => ({
          label: `${email}${last_sync_error || send_error ? " · needs attention" : ""}`,
          checked: id === chosen,
          onClick: () => choose(id),
        })),
      ]}
    />
  );
}

interface FolderChipsProps {
  threads: readonly EmailThread[];
  view: FolderView;
  onView: (view: FolderView) => void;
}

export const FolderChips = ({ threads, view, onView }: FolderChipsProps) => (
  <ThreadTabList label="Folders">
    {INBOX_FOLDERS.map(({ id, label }) => (
      <ThreadTab
        key={id}
        isOpen={id === view}
        onOpen={() => onView(id)}
        count={countBeside(threads, id) || undefined}
      >
        {label}
      </ThreadTab>
    ))}
  </ThreadTabList>
);
