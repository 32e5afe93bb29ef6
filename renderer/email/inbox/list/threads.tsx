import type { ReactNode } from "react";
import type { EmailThread } from "../../../../bridge/contract/email.ts";
import { SetupNotice, useSetupCapabilities } from "../../../dashboard/index.ts";
import type { Selection } from "../../../records/list/selection.ts";
import { ThreadRows, ThreadsLoading } from "../../../records/messages/threads/rows.tsx";
import { SecondaryButton } from "../../../ui/button.tsx";
import { FailureLine } from "../../../ui/failure-line.tsx";
import { type FolderView, INBOX_FOLDERS } from "../folders.ts";
import type { Mailboxes } from "../mailboxes.ts";
import type { Threads } from "../use-threads.ts";
import { InboxThreadRow } from "./row.tsx";
import { useSnippets } from "./use-snippets.ts";

interface InboxListProps {
  threads: Threads;
  shown: readonly EmailThread[];
  view: FolderView;
  search: string;
  mailboxes: Mailboxes;
  selection: Selection;
  openId: string | null;
  onOpen: (thread: EmailThread) => void;
}

const ROW_HEIGHT = 80;
const ROW_HEIGHT_WITH_MAILBOX = 96;

export function InboxList(props: InboxListProps) {
  const { threads, shown, view, search, mailboxes, selection, openId, onOpen } = props;
  const snippets = useSnippets(shown);
  const isMixed = mailboxes.chosen === "" && mailboxes.all.length > 1;
  const height = isMixed ? ROW_HEIGHT_WITH_MAILBOX : ROW_HEIGHT;
  const names = new Map(mailboxes.all.map(({ id, email }) => [id, email]));

  if (threads.state === "loading") return <ThreadsLoading height={height} />;
  if (threads.state === "failed") {
    return (
      <Note>
        <FailureLine onRetry={threads.reload}>
          Could not load your mail: {threads.error}
        </FailureLine>
      </Note>
    );
  }
  // The first page contains all unsent emails.
  const isComplete = view === "drafts" || view === "scheduled";
  const hasOlder = !isComplete && (threads.loadOlder !== null || threads.isLoadingOlder);
  const olderButton = (label: string) =>
    hasOlder && (
      <SecondaryButton
        size="sm"
        disabled={threads.isLoadingOlder}
        onClick={() => threads.loadOlder?.()}
      >
        {threads.isLoadingOlder ? "Loading…" : label}
      </SecondaryButton>
    );
  if (shown.length === 0) {
    return (
      <Note>
        <p className="wrap-anywhere">
          {search
            ? `No threads match "${search}"${hasOlder ? " in your latest mail" : ""}.`
            : hasOlder
              ? "Nothing here in your latest mail."
              : INBOX_FOLDERS.find(({ id }) => id === view)?.empty}
        </p>
        {view === "all" && !search && <WhereMailComesFrom />}
        {olderButton("Look in older mail")}
      </Note>
    );
  }
  const button = olderButton("Load older mail");
  return (
    <ThreadRows
      // With a new `key`, another list starts at its top.
      key={`${view} ${mailboxes.chosen} ${search}`}
      threads={shown}
      keyOf={({ thread_id }) => thread_id}
      height={height}
      openKey={openId}
      after={button && <div className="flex justify-center py-3">{button}</div>}
    >
      {(thread, tabIndex) => (
        <InboxThreadRow
          thread={thread}
          tabIndex={tabIndex}
          isOpen={thread.thread_id === openId}
          isSelected={selection.ids.has(thread.thread_id)}
          snippet={snippets[thread.latest_message_id]}
          mailbox={isMixed ? names.get(thread.account_id) : undefined}
          onOpen={() => onOpen(thread)}
          onSelect={(withShift) => selection.selectAt(shown.indexOf(thread), withShift)}
        />
      )}
    </ThreadRows>
  );
}

const Note = ({ children }: { children: ReactNode }) => (
  <div className="flex min-h-0 flex-1 flex-col items-start gap-3 overflow-y-auto border-line border-t px-(--content-inset) py-3 text-second">
    {children}
  </div>
);

function WhereMailComesFrom() {
  const capabilities = useSetupCapabilities();
  if (capabilities && !capabilities.email) return <SetupNotice need="email" />;
  return (
    <p className="text-muted text-small">
      Halvery checks your mailboxes about every 5 minutes.{" "}
      <strong className="font-semibold">Check for new mail</strong> checks at once.
    </p>
  );
}
