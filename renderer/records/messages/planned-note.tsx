/** Under a time at which a message is to go out: on one's own computer nobody else sends it. */
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";

export function PlannedNote({ patience = "an hour" }: { patience?: string }) {
  const figures = useLoad(() => apiClient.db.stats(), []);
  if (figures.state !== "loaded" || !figures.value.folder) return null;
  return (
    <p className="mt-1 text-muted text-small">
      Halvery must be running then. More than {patience} late, it asks you first.
    </p>
  );
}
