/** Which conversations each view of the inbox shows. */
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

/** Drafts, and what waits to be sent or could not be. */
export const isUnsent = ({ folder }: EmailThread) =>
  ["drafts", "scheduled", "outbox-failed"].includes(folder);

const isInInbox = (thread: EmailThread) => thread.folder !== "archive" && !isUnsent(thread);

const HOLDS: Record<FolderView, (thread: EmailThread) => boolean> = {
  // What was sent and not answered yet stands under Sent alone.
  all: (thread) =>
    isInInbox(thread) && !(thread.direction === "outbound" && (thread.message_count ?? 1) <= 1),
  unread: (thread) => isInInbox(thread) && isThreadUnread(thread),
  sent: (thread) => thread.direction === "outbound" && !isUnsent(thread),
  drafts: ({ folder }) => folder === "drafts",
  scheduled: ({ folder }) => folder === "scheduled" || folder === "outbox-failed",
  archive: ({ folder }) => folder === "archive",
};

export const threadsIn = (threads: readonly EmailThread[], view: FolderView): EmailThread[] =>
  threads.filter(HOLDS[view]);

/** The figure beside a view's name; 0 shows none. */
export function countBeside(threads: readonly EmailThread[], view: FolderView): number {
  const counts: Partial<Record<FolderView, (thread: EmailThread) => boolean>> = {
    unread: isThreadUnread,
    drafts: HOLDS.drafts,
    scheduled: ({ folder }) => folder === "scheduled",
  };
  const counted = counts[view];
  return counted ? threads.filter(counted).length : 0;
}
