/**
 * Loads a conversation, and marks it as read. Emails that arrive while it is open stay unread and hidden until the user
 * asks for them, because they could be below the edge of the pane, or behind a dialog.
 */
import { useRef } from "react";
import { toast } from "sonner";
import type { EmailMessage, EmailThread } from "../../../../bridge/contract/email.ts";
import { apiClient } from "../../../api/client.ts";
import { useAppStore } from "../../../stores/app.ts";
import { cleanErrorMessage } from "../../../ui/error-text.ts";
import { useLoad } from "../../../ui/use-load.ts";
import type { Inbox } from "../actions.ts";
import { applyReadState, isThreadUnread } from "../read-state.ts";

export const isUnread = ({ direction, is_read }: EmailMessage) =>
  direction === "inbound" && !is_read;

export function useMessages(id: string, thread: EmailThread | undefined, inbox: Inbox) {
  const isFirst = useRef(true);
  const isAskedFor = useRef(false);
  const load = useLoad(
    async () => {
      const marksRead = isFirst.current || isAskedFor.current;
      const wasUnread = thread !== undefined && isThreadUnread(thread);
      const mark = (isRead: boolean) =>
        inbox.change((threads) => applyReadState(threads, [id], isRead));
      if (marksRead && wasUnread) mark(true);
      try {
        const messages = await apiClient.email.threadMessages(id, marksRead);
        isFirst.current = false;
        // A list that was requested earlier may have arrived meanwhile, so mark the conversation again.
        if (marksRead || !messages.some(isUnread)) mark(true);
        if (marksRead && wasUnread) useAppStore.getState().refreshBadges();
        return { messages, newCount: 0, marksRead };
      } catch (failure) {
        if (marksRead && wasUnread) mark(false);
        if (isAskedFor.current) toast.error(cleanErrorMessage(failure));
        throw failure;
      } finally {
        isAskedFor.current = false;
      }
    },
    [thread?.last_arrival],
    {
      keep: true,
      join(fresh, shown) {
        if (fresh.marksRead) return fresh;
        const shownIds = new Set(shown.messages.map((message) => message.id));
        const messages = fresh.messages.filter(
          (message) => !isUnread(message) || shownIds.has(message.id),
        );
        return { ...fresh, messages, newCount: fresh.messages.length - messages.length };
      },
    },
  );
  return {
    load,
    showNew() {
      isAskedFor.current = true;
      load.reload();
    },
  };
}
