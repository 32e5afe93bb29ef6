/** Asks before something is deleted, or offers "Undo" afterwards to users who turned these questions off. */
import { toast } from "sonner";
import type { PlannedDeletion, UndoableTable } from "../../domain/api/records.ts";
import { recentlyDeleted } from "../api/recently-deleted.ts";
import { useAppStore } from "../stores/app.ts";
import { confirm } from "../ui/confirm.ts";
import { showUndoToast } from "../ui/toast.tsx";

export interface DeleteQuestion {
  title: string;
  body?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /** Asks even if the user turned these questions off. For what can't be undone. */
  force?: boolean;
  /** The records to delete. The question lists the effects, such as workflows that will stop. */
  deleting?: PlannedDeletion;
  /** Asks only if there are such effects. */
  onlyWithConsequences?: boolean;
}

/** Returns true if the caller may delete. */
export async function confirmDelete(question: DeleteQuestion): Promise<boolean> {
  const { force, deleting, onlyWithConsequences, body = "", ...words } = question;
  const consequences = deleting ? await consequencesOf(deleting) : [];
  if (onlyWithConsequences && consequences.length === 0) return true;
  if (!force && !useAppStore.getState().confirmDeletes) {
    if (consequences.length > 0) toast.warning(consequences.join(" "), { duration: 8000 });
    return true;
  }
  return confirm({
    confirmLabel: "Delete",
    cancelLabel: "Cancel",
    ...words,
    body: [body, consequences.join("\n")].filter(Boolean).join("\n\n") || undefined,
    danger: true,
  });
}

/** Without an answer from the service, the question is asked without its effects. */
export const consequencesOf = (deleting: PlannedDeletion): Promise<string[]> =>
  recentlyDeleted.consequences(deleting).catch(() => []);

export interface Deleted {
  kind: UndoableTable;
  id: string | string[];
  /** No question was asked, whatever the user's setting. */
  isUnasked?: boolean;
}

/** Shows that something was deleted, with "Undo" if no question was asked. */
export function toastDeleted(
  message: string,
  { kind, id, isUnasked }: Deleted,
  after?: () => void,
): void {
  if (useAppStore.getState().confirmDeletes && !isUnasked) toast(message);
  else showUndoToast(message, () => recentlyDeleted.undo(kind, [id].flat()), after);
}
