import { toast } from "sonner";
import type { RunSubject, WorkflowSummary } from "../../../domain/api/workflows.ts";
import { apiClient } from "../../api/client.ts";
import type { PickedRecord } from "../../records/record-picker.tsx";
import { cleanErrorMessage } from "../../ui/error-text.ts";

/** Runs a workflow now, and shows the result. Returns false if it could not be started. */
export async function runNow(
  { id, condition }: WorkflowSummary,
  contact?: PickedRecord,
): Promise<boolean> {
  try {
    const about: RunSubject = contact ? { entity_type: "contact", entity_id: contact.id } : {};
    const { status, error } = await apiClient.workflows.run(id, about);
    const on = contact && ` on ${contact.name}`;
    if (status === "failed") toast.error(`Run failed: ${error ?? "unknown error"}`);
    else if (status === "skipped") toast(skippedWords(condition, contact));
    else toast.success(on ? `Ran${on}` : "Workflow ran");
    return true;
  } catch (failure) {
    toast.error(cleanErrorMessage(failure, "Failed to run"));
    return false;
  }
}

const skippedWords = (condition: unknown, contact?: PickedRecord): string =>
  JSON.stringify(condition ?? "").includes("trigger.payload")
    ? "Skipped — the condition reads trigger.payload.*, and Run now has no event payload. Trigger it for real (e.g. apply the tag) to test that path."
    : `Ran, but the condition did not match${contact ? ` for ${contact.name}` : ""} — skipped`;
