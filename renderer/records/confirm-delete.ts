/** The one way to ask before a deletion, and to take back one that nobody was asked about. */
import { toast } from "sonner";
import type { Deleting, Undoable } from "../../domain/api/records.ts";
import { recentlyDeleted } from "../api/recently-deleted.ts";
import { useAppStore } from "../stores/app.ts";
import { confirm } from "../ui/confirm.ts";
import { showUndoToast } from "../ui/toast.tsx";

export interface DeleteQuestion {
  title: string;
  body?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /** Ask even if the user turned such questions off: for what no undo brings back. */
  force?: boolean;
  /** What goes, where other things may name it: the question tells what becomes of them. */
  deleting?: Deleting;
  /** Ask only where something becomes of them. */
  onlyForOthers?: boolean;
}

/** True when the deletion may go ahead. */
export async function confirmDelete(question: DeleteQuestion): Promise<boolean> {
  const { force, deleting, onlyForOthers, body = "", ...words } = question;
  const told = deleting ? await consequencesOf(deleting) : [];
  if (onlyForOthers && told.length === 0) return true;
  if (!force && !useAppStore.getState().confirmDeletes) {
    if (told.length > 0) toast.warning(told.join(" "), { duration: 8000 });
    return true;
  }
  return confirm({
    confirmLabel: "Delete",
    cancelLabel: "Cancel",
    ...words,
    body: [body, told.join("\n")].filter(Boolean).join("\n\n") || undefined,
    danger: true,
  });
}

/** The question comes all the same when nobody can tell. */
export const consequencesOf = (deleting: Deleting): Promise<string[]> =>
  recentlyDeleted.consequences(deleting).catch(() => []);

export interface Deleted {
  kind: Undoable;
  id: string | string[];
  /** It goes without a question, whatever the user chose. */
  isUnasked?: boolean;
}

/** Who turned the questions off gets an "Undo" instead. */
export function tellDeleted(
  message: string,
  { kind, id, isUnasked }: Deleted,
  after?: () => void,
): void {
  if (useAppStore.getState().confirmDeletes && !isUnasked) toast(message);
  else showUndoToast(message, () => recentlyDeleted.undo(kind, [id].flat()), after);
}
