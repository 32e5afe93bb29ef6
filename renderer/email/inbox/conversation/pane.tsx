/** Loads and shows a conversation. Another conversation needs another `key`. */
import { useNavigate } from "react-router";
import type { EmailAccount, EmailMessage, EmailThread } from "../../../../bridge/contract/email.ts";
import { SecondaryButton } from "../../../ui/button.tsx";
import {
  cancelSends,
  deleteThreads,
  type Inbox,
  markThreads,
  moveThreads,
  sendNow,
} from "../actions.ts";
import type { ReplyMode } from "../compose-options.ts";
import type { FolderView } from "../folders.ts";
import { applyReadState } from "../read-state.ts";
import { NothingOpen } from "./nothing-open.tsx";
import { useMessages } from "./use-messages.ts";
import { ConversationView } from "./view.tsx";

interface ConversationPaneProps {
  id: string;
  /** The conversation's entry in the list, if it has loaded. */
  thread: EmailThread | undefined;
  view: FolderView;
  inbox: Inbox;
  mailboxes: readonly EmailAccount[];
  onReply: (shown: readonly EmailMessage[], mode: ReplyMode) => void;
}

export function ConversationPane(props: ConversationPaneProps) {
  const { id, thread, view, inbox, mailboxes, onReply } = props;
  const navigate = useNavigate();
  const { load, showNew } = useMessages(id, thread?.last_arrival);

  if (load.state === "failed") {
    return (
      <div
        role="alert"
        className="flex flex-1 flex-col items-center justify-center gap-3 text-center text-second"
      >
        <p>{load.error}</p>
        <SecondaryButton onClick={load.reload}>Try again</SecondaryButton>
      </div>
    );
  }
  if (load.state === "loading") {
    return (
      <p role="status" className="flex flex-1 items-center justify-center text-muted">
        Loading conversation…
      </p>
    );
  }
  const { messages: all, newCount, knownUntil } = load.value;
  const latest = all.at(-1);
  if (!latest) return <NothingOpen />;

  const contactId = thread?.contact_id;
  const isArchived = (thread ?? latest).folder === "archive";
  /** Archiving and deleting leave out emails that have arrived since. */
  const shownInbox: Inbox = {
    ...inbox,
    threads: thread ? [{ ...thread, last_arrival: knownUntil ?? thread.last_arrival }] : [],
  };
  function cancelSend() {
    const waiting = unsentIds(all);
    const fallback = thread ? [thread.latest_message_id] : [];
    return cancelSends(inbox, waiting.length > 0 ? waiting : fallback);
  }
  return (
    <ConversationView
      messages={all}
      newCount={newCount}
      onShowNew={showNew}
      onAllRead={() =>
        newCount === 0 && inbox.change((threads) => applyReadState(threads, [id], true))
      }
      thread={thread}
      view={view}
      ownAddress={mailboxes.find((mailbox) => mailbox.id === latest.account_id)?.email}
      onBack={() => inbox.close()}
      onReply={(mode) => onReply(all, mode)}
      onMarkUnread={() => markThreads(inbox, [id], false)}
      onArchive={() => moveThreads(shownInbox, [id], isArchived ? "inbox" : "archive")}
      onDelete={() => deleteThreads(shownInbox, [id])}
      onSendNow={() => sendNow(inbox, latest.id)}
      onCancelSend={cancelSend}
      onOpenContact={contactId ? () => navigate(`/contacts/${contactId}`) : undefined}
    />
  );
}

const unsentIds = (messages: readonly EmailMessage[]): string[] =>
  messages
    .filter(({ folder }) => folder === "scheduled" || folder === "outbox-failed")
    .map(({ id }) => id);
