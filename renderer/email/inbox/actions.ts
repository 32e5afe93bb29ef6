/** Each action updates the list, and shows one toast with the result. */
import { toast } from "sonner";
import type { EmailThread } from "../../../bridge/contract/email.ts";
import { apiClient } from "../../api/client.ts";
import { confirmDelete } from "../../records/confirm-delete.ts";
import { useAppStore } from "../../stores/app.ts";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { applyReadState, isThreadUnread } from "./read-state.ts";

/** The parts of the page that the actions change. */
export interface Inbox {
  threads: readonly EmailThread[];
  change: (edit: (threads: EmailThread[]) => EmailThread[]) => void;
  reload: () => void;
  /** Closes the open conversation. With `ids`, only if it is one of these. */
  close: (ids?: readonly string[]) => void;
  clearSelection: () => void;
}

const refreshBadges = () => void useAppStore.getState().refreshBadges();
const lastArrivalIn = ({ threads }: Inbox, id: string) =>
  threads.find(({ thread_id }) => thread_id === id)?.last_arrival;
const conversations = (count: number) => countOf(count, "conversation");

export async function markThreads(
  inbox: Inbox,
  ids: readonly string[],
  isRead: boolean,
): Promise<void> {
  if (ids.length === 0) return;
  const changed = inbox.threads
    .filter((thread) => ids.includes(thread.thread_id) && isThreadUnread(thread) === isRead)
    .map(({ thread_id }) => thread_id);
  inbox.change((threads) => applyReadState(threads, ids, isRead));
  const { failed } = await forAll(ids, (id) =>
    apiClient.email.patchThread(id, { is_read: isRead, known_until: lastArrivalIn(inbox, id) }),
  );
  const word = isRead ? "read" : "unread";
  if (failed.length > 0) {
    const toRevert = failed.filter((id) => changed.includes(id));
    inbox.change((threads) => applyReadState(threads, toRevert, !isRead));
    toast.error(`Could not mark ${conversations(failed.length)} ${word}.`);
  } else {
    toast(`Marked ${word} · ${conversations(ids.length)}`);
  }
  refreshBadges();
}

export async function moveThreads(
  inbox: Inbox,
  ids: readonly string[],
  to: "archive" | "inbox",
): Promise<void> {
  if (ids.length === 0) return;
  const { done, failed } = await forAll(ids, (id) =>
    apiClient.email.patchThread(id, { folder: to, known_until: lastArrivalIn(inbox, id) }),
  );
  const folderOf = ({ direction }: EmailThread) =>
    to === "archive" ? to : direction === "outbound" ? "sent" : "inbox";
  inbox.change((threads) =>
    threads.map((thread) =>
      done.includes(thread.thread_id) ? { ...thread, folder: folderOf(thread) } : thread,
    ),
  );
  if (failed.length > 0) {
    toast.error(`Could not ${to === "archive" ? to : "move"} ${conversations(failed.length)}.`);
  } else {
    toast(`${to === "archive" ? "Archived" : "Moved to inbox"} · ${conversations(ids.length)}`);
  }
  inbox.close(done);
  refreshBadges();
  inbox.reload();
}

export async function deleteThreads(inbox: Inbox, ids: readonly string[]): Promise<void> {
  if (ids.length === 0) return;
  const isOne = ids.length === 1;
  // Read these now, because new emails may arrive before the user has confirmed.
  const known = new Map(ids.map((id) => [id, lastArrivalIn(inbox, id)]));
  const sure = await confirmDelete({
    title: isOne ? "Delete this conversation?" : `Delete ${conversations(ids.length)}?`,
    body: "It is removed from Halvery. Your mail server keeps its own copy.",
    confirmLabel: isOne ? "Delete" : `Delete ${ids.length}`,
    force: true,
  });
  if (!sure) return;
  const { done, failed } = await forAll(ids, (id) =>
    apiClient.email.deleteThread(id, known.get(id)),
  );
  inbox.change((threads) => threads.filter(({ thread_id }) => !done.includes(thread_id)));
  if (failed.length > 0) toast.error(`Could not delete ${conversations(failed.length)}.`);
  else toast(`Deleted · ${conversations(ids.length)}`);
  inbox.close(done);
  inbox.clearSelection();
  refreshBadges();
  inbox.reload();
}

/**
 * Closes the conversation afterwards, because the email moves from the scheduled ones to the one that it belongs to.
 */
export async function sendNow(inbox: Inbox, messageId: string): Promise<void> {
  try {
    const { others } = await apiClient.email.sendNow(messageId);
    const othersText = `${countOf(others, "other")} of the same send ${others === 1 ? "follows" : "follow"}.`;
    toast.success(others > 0 ? `Email sent. ${othersText}` : "Email sent.");
    inbox.close();
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Could not send it."));
  }
  inbox.reload();
}

export async function cancelSends(inbox: Inbox, messageIds: readonly string[]): Promise<void> {
  const count = messageIds.length;
  if (count === 0) return;
  const sure = await confirmDelete({
    title: count === 1 ? "Cancel this send?" : `Cancel ${count} sends?`,
    body: "The server will not send it. There is no undo — queue it again from the wizard if you change your mind.",
    confirmLabel: count === 1 ? "Cancel send" : `Cancel ${count}`,
    force: true,
    cancelLabel: "Keep it",
  });
  if (!sure) return;
  const { done, failed } = await deleteUnsent(messageIds);
  if (failed > 0) toast.error(`Cancelled ${done}, ${failed} already sent or failed.`);
  else toast(`Cancelled ${countOf(done, "send")}.`);
  inbox.clearSelection();
  inbox.close();
  inbox.reload();
  refreshBadges();
}

export async function deleteDrafts(inbox: Inbox, drafts: readonly EmailThread[]): Promise<void> {
  const ids = latestMessages(drafts.filter(({ folder }) => folder === "drafts"));
  if (ids.length === 0) return;
  const sure = await confirmDelete({
    title: ids.length === 1 ? "Delete this draft?" : `Delete ${ids.length} drafts?`,
    body: "It was never sent, and there is no undo.",
    force: true,
  });
  if (!sure) return;
  const { done, failed } = await deleteUnsent(ids);
  if (failed > 0) toast.error(`Deleted ${done}; ${failed} could not be deleted.`);
  else toast(`Deleted ${countOf(done, "draft")}.`);
  inbox.clearSelection();
  inbox.reload();
  refreshBadges();
}

export const latestMessages = (threads: readonly EmailThread[]): string[] =>
  threads.map(({ latest_message_id }) => latest_message_id).filter(Boolean);

async function forAll(ids: readonly string[], call: (id: string) => Promise<unknown>) {
  const outcomes = await Promise.allSettled(ids.map((id) => call(id)));
  const withStatus = (status: string) =>
    ids.filter((_, index) => outcomes[index]?.status === status);
  return { done: withStatus("fulfilled"), failed: withStatus("rejected") };
}

/** Deletes scheduled emails or drafts, one after the other. */
async function deleteUnsent(messageIds: readonly string[]) {
  let done = 0;
  for (const id of messageIds) {
    const isDone = await apiClient.email.cancelScheduled(id).then(
      () => true,
      () => false,
    );
    if (isDone) done++;
  }
  return { done, failed: messageIds.length - done };
}
