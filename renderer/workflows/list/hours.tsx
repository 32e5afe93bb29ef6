import { useRef, useState } from "react";
import { toast } from "sonner";
import { hasOpenHours, type SendWindow } from "../../../domain/due-times.ts";
import { apiClient } from "../../api/client.ts";
import { changedMeanwhile } from "../../records/form/changed-meanwhile.ts";
import { QuietHoursEditor } from "../../records/messages/quiet-hours.tsx";
import { Card } from "../../ui/card.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { createQueue } from "../../ui/queue.ts";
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
  const save = useSaveNewest(stored, show);
  return (
    <Card title="Hours workflows may text, email or call">
      <div className="px-4 pb-4">
        <QuietHoursEditor
          value={shown}
          onChange={(window) => {
            show(window);
            if (!window || hasOpenHours(window)) save(window);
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

/** Saves quick changes one at a time. If several are waiting, only the newest is sent. */
function useSaveNewest(stored: SendWindow | null, show: (window: SendWindow | null) => void) {
  const [inTurn] = useState(createQueue);
  const newest = useRef(stored);
  /** The value that the service has. */
  const saved = useRef(stored);
  return (window: SendWindow | null) => {
    newest.current = window;
    void inTurn(async () => {
      if (newest.current !== window) return;
      try {
        const before = { window: saved.current };
        saved.current = await apiClient.workflows.setSendWindow({ window, before });
        if (newest.current !== window) return;
        toast.success(
          window
            ? "Quiet hours saved."
            : "Quiet hours off. Workflows send at any hour, but texts that can wait go out by day.",
        );
      } catch (failure) {
        const present = changedMeanwhile<{ window: SendWindow | null }>(failure);
        if (present) saved.current = present.window;
        if (newest.current === window) show(saved.current);
        toast.error(cleanErrorMessage(failure, "Could not save quiet hours."));
      }
    });
  };
}
