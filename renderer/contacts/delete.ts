/** Deletes contacts, after a question, and offers to take it back. */
import { toast } from "sonner";
import type { BulkDeleteResult } from "../../bridge/bulk-delete.ts";
import { apiClient } from "../api/client.ts";
import { makeUndoRestore } from "../api/recently-deleted.ts";
import { confirmDelete } from "../records/confirm-delete.ts";
import { useAppStore } from "../stores/app.ts";
import { countOf } from "../ui/counts.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { RESTORE_HINT, showUndoToast } from "../ui/toast.tsx";

const BODY = `Their notes, tasks and message history go with them. ${RESTORE_HINT}`;

/** Answers whether they are gone. Lists on the screen follow by themselves. */
export async function deleteContacts(ids: readonly string[], name?: string): Promise<boolean> {
  const what = countOf(ids.length, "contact");
  const asked = await confirmDelete({
    title: `Delete ${name ?? what}?`,
    body: BODY,
    confirmLabel: `Delete ${name ? "contact" : what}`,
  });
  if (!asked) return false;
  const refreshBadges = () => void useAppStore.getState().refreshBadges();
  let result: BulkDeleteResult;
  try {
    result = await apiClient.contacts.bulkDelete([...ids]);
  } catch (failure) {
    toast.error(`Delete failed: ${cleanErrorMessage(failure)}`);
    return false;
  }
  const message = name ? "Contact deleted." : `Deleted ${countOf(result.deleted, "contact")}.`;
  showUndoToast(message, makeUndoRestore("contacts", result, [...ids]), refreshBadges);
  if (result.error) toast.error(result.error);
  refreshBadges();
  return true;
}
