import type { EmailThread } from "../../../bridge/contract/email.ts";
import { isThreadUnread } from "./read-state.ts";

export type FolderView = "all" | "unread" | "sent" | "drafts" | "scheduled" | "archive";

export const INBOX_FOLDERS: readonly { id: FolderView; label: string; empty: string }[] = [
  { id: "all", label: "Inbox", empty: "Nothing here yet." },
  { id: "unread", label: "Unread", empty: "No unread messages." },
  { id: "sent", label: "Sent", empty: "You haven't sent any mail yet." },
  {
    id: "drafts",
    label: "Drafts",
    empty: "No drafts. Save draft in a new email keeps it here to finish later.",
  },
  { id: "scheduled", label: "Scheduled", empty: "Nothing waiting to send." },
  { id: "archive", label: "Archive", empty: "Nothing archived." },
];

/** True for drafts, and for emails that are scheduled or have failed. */
export const isUnsent = ({ folder }: EmailThread) =>
  ["drafts", "scheduled", "outbox-failed"].includes(folder);

const isInInbox = (thread: EmailThread) => thread.folder !== "archive" && !isUnsent(thread);

const VIEW_FILTERS: Record<FolderView, (thread: EmailThread) => boolean> = {
  // A sent email without a reply is only shown under Sent.
  all: (thread) =>
    isInInbox(thread) && !(thread.direction === "outbound" && (thread.message_count ?? 1) <= 1),
  unread: (thread) => isInInbox(thread) && isThreadUnread(thread),
  sent: (thread) => thread.direction === "outbound" && !isUnsent(thread),
  drafts: ({ folder }) => folder === "drafts",
  scheduled: ({ folder }) => folder === "scheduled" || folder === "outbox-failed",
  archive: ({ folder }) => folder === "archive",
};

export const threadsIn = (threads: readonly EmailThread[], view: FolderView): EmailThread[] =>
  threads.filter(VIEW_FILTERS[view]);

/** Returns the number next to a view's name. 0 isn't shown. */
export function countBeside(threads: readonly EmailThread[], view: FolderView): number {
  const counts: Partial<Record<FolderView, (thread: EmailThread) => boolean>> = {
    unread: isThreadUnread,
    drafts: VIEW_FILTERS.drafts,
    scheduled: ({ folder }) => folder === "scheduled",
  };
  const counted = counts[view];
  return counted ? threads.filter(counted).length : 0;
}
