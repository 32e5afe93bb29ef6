/**
 * Loads a conversation. Emails that arrive while it is open stay hidden until the user asks for them, because they could
 * be below the edge of the pane, or behind a dialog.
 */
import { useEffect } from "react";
import { useLocation, useNavigate } from "react-router";
import { toast } from "sonner";
import type { EmailMessage } from "../../../../bridge/contract/email.ts";
import { apiClient } from "../../../api/client.ts";
import { useLoad } from "../../../ui/use-load.ts";

/** Whether nobody has read this email from somebody else. */
export const isUnread = ({ direction, is_read }: EmailMessage) =>
  direction === "inbound" && !is_read;

export function useMessages(id: string, lastArrival: string | undefined) {
  // Has a new key whenever the user opens the conversation, also if it is open already.
  const { key: visit, search } = useLocation();
  const navigate = useNavigate();
  const load = useLoad(
    async () => ({
      messages: await apiClient.email.threadMessages(id),
      newCount: 0,
      /** When the latest email arrived that is shown. */
      knownUntil: lastArrival,
      visit,
    }),
    [lastArrival, visit],
    {
      keep: true,
      join(fresh, shown) {
        if (fresh.visit !== shown.visit) return fresh;
        const shownIds = new Set(shown.messages.map((message) => message.id));
        const messages = fresh.messages.filter(
          (message) => !isUnread(message) || shownIds.has(message.id),
        );
        const newCount = fresh.messages.length - messages.length;
        const { knownUntil } = newCount > 0 ? shown : fresh;
        return { ...fresh, messages, newCount, knownUntil };
      },
    },
  );
  const isOutdated = load.state === "loaded" && load.value.visit !== visit;
  const problem = isOutdated && load.error;
  useEffect(() => {
    if (problem) toast.error(problem);
  }, [problem]);
  return { load, showNew: () => navigate({ search }, { replace: true }) };
}
