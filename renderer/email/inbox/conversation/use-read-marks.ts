/** Marks emails as read once they were on the screen in front of somebody. Until then, Home shows them. */
import { type RefObject, useEffect } from "react";
import { apiClient } from "../../../api/client.ts";
import { useAppStore } from "../../../stores/app.ts";
import { isDialogOpen } from "../../../ui/modal.tsx";
import { useSeenValue } from "../../../ui/use-seen-value.ts";

const CHECK_MS = 1_000;
/** An email counts as seen if at least this much of it is above the lower edge, in pixels. */
const MIN_VISIBLE = 80;

/**
 * Emails that aren't marked yet have their id in `data-unread`. `messages` changes whenever they load again. So an email
 * that the user has marked as unread stays so until they answer it, or open the conversation again.
 */
export function useReadMarks(
  list: RefObject<HTMLElement | null>,
  threadId: string,
  messages: unknown,
  onAllRead: () => void,
): void {
  // The window may have opened by itself.
  const isSomebodyThere = useSeenValue(threadId, true) === threadId;
  useEffect(() => {
    if (!isSomebodyThere) return;
    const findUnread = () => [
      ...(list.current?.querySelectorAll<HTMLElement>("[data-unread]") ?? []),
    ];
    let marked: string | undefined;
    async function check() {
      const unread = findUnread();
      const last = lastSeen(unread, list.current?.getBoundingClientRect().bottom ?? 0);
      const seen = last?.dataset.unread;
      if (!seen || seen === marked || isDialogOpen()) return;
      marked = seen;
      const isAll = last === unread.at(-1);
      if (isAll) onAllRead();
      // If this fails, the list shows the conversation as unread again, and the next visit tries it again.
      await apiClient.email.patchThread(threadId, { is_read: true, seen }).catch(() => {});
      // The list may have loaded again meanwhile.
      if (isAll) onAllRead();
      useAppStore.getState().refreshBadges();
    }
    // Somebody has read them elsewhere.
    if (findUnread().length === 0) onAllRead();
    check();
    const timer = setInterval(check, CHECK_MS);
    return () => clearInterval(timer);
  }, [messages, isSomebodyThere]);
}

function lastSeen(unread: readonly HTMLElement[], edge: number): HTMLElement | undefined {
  let last: HTMLElement | undefined;
  for (const email of unread) {
    if (email.getBoundingClientRect().top > edge - MIN_VISIBLE) break;
    last = email;
    // Once its text has loaded, it may push the next ones below the edge.
    if (email.querySelector("[aria-busy=true]")) break;
  }
  return last;
}
