import type { EmailThread } from "../../../bridge/contract/email.ts";

type ReadState = Pick<EmailThread, "unread_count" | "is_read">;

export const isThreadUnread = ({ unread_count, is_read }: ReadState): boolean =>
  unread_count > 0 || is_read === 0;

/** Returns the same list if nothing changes. */
export function applyReadState(
  threads: EmailThread[],
  ids: readonly string[],
  isRead: boolean,
): EmailThread[] {
  const changes = (thread: EmailThread) =>
    ids.includes(thread.thread_id) && isThreadUnread(thread) === isRead;
  if (!threads.some(changes)) return threads;
  return threads.map((thread) => {
    if (!changes(thread)) return thread;
    return isRead
      ? { ...thread, is_read: 1, unread_count: 0 }
      : { ...thread, is_read: 0, unread_count: Math.max(1, thread.unread_count ?? 0) };
  });
}
