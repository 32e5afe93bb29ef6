import { Mail } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useNavigate } from "react-router";
import { apiClient } from "../../api/client.ts";
import { ListPage } from "../../records/list/page-frame.tsx";
import { useSelection } from "../../records/list/selection.ts";
import { ThreadColumn } from "../../records/messages/threads/column.tsx";
import { EmptyState } from "../../records/page-states.tsx";
import { useAppStore } from "../../stores/app.ts";
import { classes } from "../../ui/classes.ts";
import { useDebounced } from "../../ui/use-debounced.ts";
import { useLoad } from "../../ui/use-load.ts";
import { usePoll } from "../../ui/use-poll.ts";
import type { Inbox } from "./actions.ts";
import { startInboxAutoSync } from "./auto-sync.ts";
import { checkMailNow } from "./check-mail.ts";
import { useComposeDialogs } from "./compose-dialogs.tsx";
import { NothingOpen } from "./conversation/nothing-open.tsx";
import { ConversationPane } from "./conversation/pane.tsx";
import { type FolderView, threadsIn } from "./folders.ts";
import { BulkBar } from "./list/bulk-bar.tsx";
import { FolderChips, InboxHeading, InboxSearch } from "./list/head.tsx";
import { InboxList } from "./list/threads.tsx";
import { MailboxWarnings } from "./list/warnings.tsx";
import { useMailboxes } from "./mailboxes.ts";
import { useOpenThread } from "./use-open-thread.ts";
import { useThreads } from "./use-threads.ts";

const SEARCH_DELAY_MS = 300;
const RELOAD_MS = 60_000;

export function InboxPage() {
  const configured = useLoad(() => apiClient.email.isConfigured(), []);
  const aliases = useLoad(() => apiClient.email.sendAs.list(), []);
  const mailboxes = useMailboxes();
  const [typed, setTyped] = useState("");
  const search = useDebounced(typed.trim(), SEARCH_DELAY_MS);
  const [view, setView] = useState<FolderView>("all");
  const threads = useThreads(search, mailboxes.chosen);
  const shown = threadsIn(threads.all, view);
  const selection = useSelection(shown.map(({ thread_id }) => ({ id: thread_id })));
  const selected = shown.filter(({ thread_id }) => selection.ids.has(thread_id));
  const { openId, open, close } = useOpenThread();
  const refreshBadges = useAppStore((state) => state.refreshBadges);

  const inbox: Inbox = {
    threads: threads.all,
    change: threads.change,
    reload: threads.reload,
    close,
    clearSelection: selection.clear,
  };
  function reloadAll() {
    threads.reload();
    refreshBadges();
  }
  // The service also fetches new emails by itself.
  usePoll(reloadAll, RELOAD_MS);
  const compose = useComposeDialogs({
    own: [
      ...mailboxes.all.map(({ email }) => email),
      ...(aliases.state === "loaded" ? aliases.value : []).map((alias) => alias.email_address),
    ],
    onSent: reloadAll,
    onMissing: threads.reload,
  });
  useAutoSync(() => {
    reloadAll();
    mailboxes.reload();
  });

  async function check() {
    if (await checkMailNow(mailboxes.chosen)) reloadAll();
    mailboxes.reload();
  }
  /** Another list may not contain the selected conversations and the open one. */
  function resetSelection() {
    selection.clear();
    close();
  }

  if (configured.state === "loaded" && !configured.value) {
    return (
      <NotConnected
        onConnected={() => {
          configured.reload();
          mailboxes.reload();
          threads.reload();
        }}
      />
    );
  }
  return (
    <ListPage>
      <div className="flex min-h-0 flex-1">
        <ThreadColumn
          isLeft={openId !== null}
          head={
            <>
              <InboxHeading
                inbox={inbox}
                view={view}
                shown={threads.state === "loaded" ? shown : null}
                onCheck={check}
                onBulk={compose.startBulk}
                onNew={() => compose.startNew(mailboxes.chosen)}
              />
              <InboxSearch
                search={typed}
                onSearch={(text) => {
                  setTyped(text);
                  selection.clear();
                }}
                mailboxes={{
                  ...mailboxes,
                  choose(id) {
                    mailboxes.choose(id);
                    resetSelection();
                  },
                }}
              />
              <FolderChips
                threads={threads.all}
                view={view}
                onView={(next) => {
                  setView(next);
                  resetSelection();
                }}
              />
              {selected.length > 0 && (
                <BulkBar inbox={inbox} view={view} threads={selected} selection={selection} />
              )}
            </>
          }
        >
          <MailboxWarnings mailboxes={mailboxes.all} />
          <InboxList
            threads={threads}
            shown={shown}
            view={view}
            search={search}
            mailboxes={mailboxes}
            selection={selection}
            openId={openId}
            onOpen={(thread) =>
              thread.folder === "drafts" ? compose.openDraft(thread) : open(thread.thread_id)
            }
          />
        </ThreadColumn>
        <section
          aria-label="Conversation"
          className={classes(
            "flex min-w-0 flex-1 flex-col px-(--content-inset)",
            openId === null && "max-md:hidden",
          )}
        >
          {openId === null ? (
            <NothingOpen />
          ) : (
            <ConversationPane
              key={openId}
              id={openId}
              thread={threads.all.find(({ thread_id }) => thread_id === openId)}
              view={view}
              inbox={inbox}
              mailboxes={mailboxes.all}
              onReply={compose.reply}
            />
          )}
        </section>
      </div>
      {compose.dialog}
    </ListPage>
  );
}

function useAutoSync(onSynced: () => void): void {
  const latest = useRef(onSynced);
  latest.current = onSynced;
  useEffect(
    () =>
      startInboxAutoSync({
        sync: async () => (await apiClient.email.syncNow()).errors.length === 0,
        onSynced: () => latest.current(),
      }),
    [],
  );
}

function NotConnected({ onConnected }: { onConnected: () => void }) {
  const navigate = useNavigate();
  // If a mailbox is connected while this page is open, show its emails at once.
  const isConnected = useAppStore((state) => state.emailConfigured);
  useEffect(() => {
    if (isConnected) onConnected();
  }, [isConnected]);
  return (
    <ListPage>
      <EmptyState
        variant="plain"
        icon={Mail}
        title="No email account connected"
        hint="Connect your IMAP + SMTP account in Settings to start sending and receiving email inside Halvery."
        actionLabel="Open Settings → Email"
        onAction={() => navigate("/settings/emailIntegration")}
      />
    </ListPage>
  );
}
