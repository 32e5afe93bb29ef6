import { apiClient } from "../api/client.ts";
import { useLoad } from "../ui/use-load.ts";

/** Returns whether the account has active workflows that start with a tag. False until they are loaded. */
export function useHasTagWorkflows(): boolean {
  const workflows = useLoad(() => apiClient.workflows.list(), []);
  return (
    workflows.state === "loaded" &&
    workflows.value.some(
      ({ is_active, trigger_event }) => is_active && trigger_event === "tag.applied",
    )
  );
}
