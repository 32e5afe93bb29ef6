/** Deletes contacts or companies after a question, and offers "Undo". */
import { toast } from "sonner";
import type { BulkDeleteResult } from "../../bridge/bulk-delete.ts";
import { apiClient } from "../api/client.ts";
import { makeUndoRestore } from "../api/recently-deleted.ts";
import { useAppStore } from "../stores/app.ts";
import { countOf } from "../ui/counts.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { RESTORE_HINT, showUndoToast, toastWhile } from "../ui/toast.tsx";
import { confirmDelete } from "./confirm-delete.ts";

const KINDS = {
  contacts: {
    noun: ["contact", "contacts"],
    gone: "Contact deleted.",
    effect: "Their notes, tasks and message history go with them.",
    stays: " Their emails and signed documents stay.",
  },
  companies: {
    noun: ["company", "companies"],
    gone: "Company deleted.",
    effect: "Linked contacts and deals stay but lose their company link.",
    stays: "",
  },
} as const;

interface About {
  /** The name, if it is only one. */
  name?: string;
  /** For a record's own page: what else is deleted. Always asks then. */
  consequence?: string;
}

/** Returns whether they were deleted. Lists on the screen update themselves. */
export async function deleteRecords(
  kind: keyof typeof KINDS,
  ids: readonly string[],
  { name, consequence }: About = {},
): Promise<boolean> {
  const { noun, gone, effect, stays } = KINDS[kind];
  const what = countOf(ids.length, noun[0], noun[1]);
  const isConfirmed = await confirmDelete({
    title: `Delete ${name ?? what}?`,
    body: `${consequence ?? effect} ${RESTORE_HINT}${stays}`,
    confirmLabel: consequence ? "Delete" : `Delete ${name ? noun[0] : what}`,
    force: consequence !== undefined,
    deleting: { kind, ids: [...ids] },
  });
  if (!isConfirmed) return false;
  const refreshBadges = () => void useAppStore.getState().refreshBadges();
  let result: BulkDeleteResult;
  try {
    result = await toastWhile(`Deleting ${name ?? what}…`, apiClient[kind].bulkDelete([...ids]));
  } catch (failure) {
    toast.error(`Delete failed: ${cleanErrorMessage(failure)}`);
    return false;
  }
  const deleted = consequence ? name : countOf(result.deleted, noun[0], noun[1]);
  const message = name && !consequence ? gone : `Deleted ${deleted}.`;
  showUndoToast(message, makeUndoRestore(kind, result, [...ids]), refreshBadges);
  if (result.error) toast.error(result.error);
  refreshBadges();
  return true;
}
