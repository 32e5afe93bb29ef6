/** Under a time at which a message is to go out: on one's own computer nobody else sends it. */
import { apiClient } from "../../api/client.ts";
import { useLoad } from "../../ui/use-load.ts";

export function PlannedNote() {
  const figures = useLoad(() => apiClient.db.stats(), []);
  if (figures.state !== "there" || !figures.value.folder) return null;
  return (
    <p className="text-muted text-small">
      Halvery must be running at that time. If it's more than an hour late, it asks you first.
    </p>
  );
}
