/**
 * Asks whether workflows should start for contacts that were tagged together. They don't start by themselves, because
 * the user may have forgotten an old workflow.
 */
import { toast } from "sonner";
import type { StartableWorkflow } from "../../../domain/api/workflows.ts";
import { apiClient } from "../../api/client.ts";
import { confirm } from "../../ui/confirm.ts";
import { countOf } from "../../ui/counts.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";

/** `batch` is the id under which the tags were added. */
export async function offerWorkflows(batch: string): Promise<void> {
  for (const { id, name, contacts } of await findStartable(batch)) {
    const isWanted = await confirm({
      title: `Start “${name}” for ${countOf(contacts, "contact")}?`,
      body: "This workflow starts when a tag is applied. If it writes to people, they all get its messages.",
      confirmLabel: "Start it",
      cancelLabel: "Only tag",
      danger: false,
    });
    if (!isWanted) continue;
    try {
      await apiClient.workflows.startByTags(batch, id);
    } catch (failure) {
      toast.error(`“${name}” didn’t start.`, { description: cleanErrorMessage(failure) });
    }
  }
}

async function findStartable(batch: string): Promise<StartableWorkflow[]> {
  try {
    return await apiClient.workflows.startableByTags(batch);
  } catch (failure) {
    // Older services can't start workflows for several contacts.
    if (Object(failure).code !== "NOT_FOUND") {
      toast.error("No workflow was started.", { description: cleanErrorMessage(failure) });
    }
    return [];
  }
}
