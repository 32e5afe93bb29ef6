/** The bar covers the folder tabs, so that no row moves. */
import { Archive, Inbox as InboxIcon, Mail, MailOpen, Trash2, X } from "lucide-react";
import type { EmailThread } from "../../../../bridge/contract/email.ts";
import type { Selection } from "../../../records/list/selection.ts";
import { IconButton, SecondaryButton } from "../../../ui/button.tsx";
import { Checkbox } from "../../../ui/choice.tsx";
import type { IconType } from "../../../ui/icon.tsx";
import {
  cancelSends,
  deleteDrafts,
  deleteThreads,
  type Inbox,
  latestMessages,
  markThreads,
  moveThreads,
} from "../actions.ts";
import type { FolderView } from "../folders.ts";

interface BulkBarProps {
  inbox: Inbox;
  view: FolderView;
  threads: readonly EmailThread[];
  selection: Selection;
}

export function BulkBar({ inbox, view, threads, selection }: BulkBarProps) {
  const boxTitle = selection.all ? "Clear selection" : "Select all";
  const actions = actionsFor(view, inbox, threads);
  return (
    <section
      aria-label="Selection"
      className="absolute inset-x-0 bottom-0 flex h-10 items-center gap-3 pr-3 pl-(--content-inset) [background:var(--selected)] max-lg:pl-4"
    >
      <Checkbox
        checked={selection.all}
        indeterminate={!selection.all}
        aria-label={boxTitle}
        title={boxTitle}
        onChange={selection.toggleAll}
      />
      <span role="status" className="mr-auto font-semibold">
        {threads.length.toLocaleString()} selected
      </span>
      <span className="flex">
        {actions.map(({ label, icon, run }) =>
          // A single button has a label. A cross alone would look as if it closed the bar.
          actions.length === 1 ? (
            <SecondaryButton key={label} size="sm" icon={icon} onClick={run}>
              {label}
            </SecondaryButton>
          ) : (
            <IconButton key={label} size={32} icon={icon} label={label} onClick={run} />
          ),
        )}
      </span>
    </section>
  );
}

interface BulkAction {
  label: string;
  icon: IconType;
  run: () => void;
}

function actionsFor(view: FolderView, inbox: Inbox, threads: readonly EmailThread[]): BulkAction[] {
  const ids = threads.map(({ thread_id }) => thread_id);
  const thenClear = (work: Promise<void>) => work.then(inbox.clearSelection);
  if (view === "scheduled") {
    const run = () => cancelSends(inbox, latestMessages(threads));
    return [{ label: "Cancel send", icon: X, run }];
  }
  if (view === "drafts") {
    return [{ label: "Delete", icon: Trash2, run: () => deleteDrafts(inbox, threads) }];
  }
  const isArchive = view === "archive";
  return [
    { label: "Read", icon: MailOpen, run: () => thenClear(markThreads(inbox, ids, true)) },
    { label: "Unread", icon: Mail, run: () => thenClear(markThreads(inbox, ids, false)) },
    {
      label: isArchive ? "Move to inbox" : "Archive",
      icon: isArchive ? InboxIcon : Archive,
      run: () => thenClear(moveThreads(inbox, ids, isArchive ? "inbox" : "archive")),
    },
    { label: "Delete", icon: Trash2, run: () => deleteThreads(inbox, ids) },
  ];
}
