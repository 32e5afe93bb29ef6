/** The hours in which workflows may reach people. */
import { useState } from "react";
import { toast } from "sonner";
import { opensAtAll, type SendWindow } from "../../../domain/due-times.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { QuietHoursEditor } from "../../records/messages/quiet-hours.tsx";
import { Card } from "../../ui/card.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { useLoad } from "../../ui/use-load.ts";

export function WorkflowQuietHoursPanel() {
  const load = useLoad(() => apiClient.workflows.getSendWindow(), []);
  if (load.state === "loading") return null;
  if (load.state === "failed") {
    return (
      <FailureLine onRetry={load.reload}>
        Couldn't load quiet hours: {load.error.replace(/\.$/, "")}. Nothing has been changed.
      </FailureLine>
    );
  }
  return <Hours stored={load.value} />;
}

function Hours({ stored }: { stored: SendWindow | null }) {
  const [shown, show] = useState(stored);
  const { save } = useInOrder(stored, show);
  return (
    <Card title="Hours workflows may text, email or call">
      <div className="px-4 pb-4">
        <QuietHoursEditor
          value={shown}
          onChange={(window) => {
            show(window);
            if (!window || opensAtAll(window)) save(window);
          }}
        />
        <p className="mt-2 ml-6 text-second text-small">
          A text or email that waits for a date, or for some days before one, still goes on that
          day: in these hours if any are left, or at the time in its step.
        </p>
      </div>
    </Card>
  );
}

/** Quick changes must not overtake each other: one is on its way, and only the newest follows it. */
function useInOrder(stored: SendWindow | null, show: (window: SendWindow | null) => void) {
  const [queue] = useState(() => ({
    stored,
    next: undefined as SendWindow | null | undefined,
    isBusy: false,
  }));
  async function save(window: SendWindow | null) {
    queue.next = window;
    if (queue.isBusy) return;
    queue.isBusy = true;
    while (queue.next !== undefined) {
      const sent = queue.next;
      queue.next = undefined;
      try {
        const { stored } = queue;
        queue.stored = await apiClient.workflows.setSendWindow({
          window: sent,
          before: { window: stored },
        });
        if (queue.next === undefined) {
          toast.success(
            sent ? "Quiet hours saved." : "Quiet hours off. Workflows send at any hour.",
          );
        }
      } catch (failure) {
        const present = changedMeanwhile<{ window: SendWindow | null }>(failure);
        if (present) queue.stored = present.window;
        if (queue.next === undefined) show(queue.stored);
        toast.error(cleanErrorMessage(failure, "Could not save quiet hours."));
      }
    }
    queue.isBusy = false;
  }
  return { save };
}
