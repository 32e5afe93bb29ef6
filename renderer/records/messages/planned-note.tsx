/**
 * A note below the time of a scheduled message. If the service runs on this computer, Halvery must be open to send it.
 */
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";

export function PlannedNote({ maxDelay = "an hour" }: { maxDelay?: string }) {
  const figures = useLoad(() => apiClient.db.stats(), []);
  if (figures.state !== "loaded" || !figures.value.folder) return null;
  return (
    <p className="mt-1 text-muted text-small">
      Halvery must be running then. More than {maxDelay} late, it asks you first.
    </p>
  );
}
