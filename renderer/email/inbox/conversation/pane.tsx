/**
 * Loads and shows a conversation. Loading marks it as read, also on the mail server. So emails that arrive later are only
 * loaded once the user is there. Another conversation needs another `key`.
 */
import { useNavigate } from "react-router";
import type { EmailAccount, EmailMessage, EmailThread } from "../../../../bridge/contract/email.ts";
import { apiClient } from "../../../api/client.ts";
import { useAppStore } from "../../../stores/app.ts";
import { SecondaryButton } from "../../../ui/button.tsx";
import { useLoad } from "../../../ui/use-load.ts";
import { useSeenValue } from "../../../ui/use-seen-value.ts";
import {
  cancelSends,
  deleteThreads,
  type Inbox,
  markThreads,
  moveThreads,
  sendNow,
} from "../actions.ts";
import { messageToAnswer, type ReplyMode } from "../compose-options.ts";
import type { FolderView } from "../folders.ts";
import { applyReadState, isThreadUnread } from "../read-state.ts";
import { NothingOpen } from "./nothing-open.tsx";
import { ConversationView } from "./view.tsx";

interface ConversationPaneProps {
  id: string;
  /** The conversation's entry in the list, if it has loaded. */
  thread: EmailThread | undefined;
  view: FolderView;
  inbox: Inbox;
  mailboxes: readonly EmailAccount[];
  onReply: (message: EmailMessage, mode: ReplyMode) => void;
}

export function ConversationPane(props: ConversationPaneProps) {
  const { id, thread, view, inbox, mailboxes, onReply } = props;
  const navigate = useNavigate();
  const isUnread = thread !== undefined && isThreadUnread(thread);
  const lastArrival = useSeenValue(thread?.last_arrival, isUnread);
  const messages = useLoad(
    async () => {
      const wasUnread = thread !== undefined && isThreadUnread(thread);
      const mark = (isRead: boolean) =>
        inbox.change((threads) => applyReadState(threads, [id], isRead));
      if (wasUnread) mark(true);
      try {
        const loaded = await apiClient.email.threadMessages(id);
        // A list that was requested earlier may have arrived meanwhile, so mark the conversation again.
        mark(true);
        if (wasUnread) useAppStore.getState().refreshBadges();
        return loaded;
      } catch (failure) {
        if (wasUnread) mark(false);
        throw failure;
      }
    },
    [lastArrival],
    { keep: true },
  );

  if (messages.state === "failed") {
    return (
      <div
        role="alert"
        className="flex flex-1 flex-col items-center justify-center gap-3 text-center text-second"
      >
        <p>{messages.error}</p>
        <SecondaryButton onClick={messages.reload}>Try again</SecondaryButton>
      </div>
    );
  }
  if (messages.state === "loading") {
    return (
      <p role="status" className="flex flex-1 items-center justify-center text-muted">
        Loading conversation…
      </p>
    );
  }
  const all = messages.value;
  const latest = all.at(-1);
  if (!latest) return <NothingOpen />;

  const contactId = thread?.contact_id;
  const isArchived = (thread ?? latest).folder === "archive";
  function cancelSend() {
    const waiting = unsentIds(all);
    const fallback = thread ? [thread.latest_message_id] : [];
    return cancelSends(inbox, waiting.length > 0 ? waiting : fallback);
  }
  return (
    <ConversationView
      messages={all}
      thread={thread}
      view={view}
      ownAddress={mailboxes.find((mailbox) => mailbox.id === latest.account_id)?.email}
      onBack={() => inbox.close()}
      onReply={(mode) => onReply(mode === "forward" ? latest : messageToAnswer(all), mode)}
      onMarkUnread={() => markThreads(inbox, [id], false)}
      onArchive={() => moveThreads(inbox, [id], isArchived ? "inbox" : "archive")}
      onDelete={() => deleteThreads(inbox, [id])}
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
