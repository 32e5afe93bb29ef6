/** The one way to ask before a deletion. */
import { useAppStore } from "../stores/app.ts";
import { confirm } from "../ui/confirm.ts";

export interface DeleteQuestion {
  title: string;
  body?: string;
  confirmLabel?: string;
  cancelLabel?: string;
  /** Ask even if the user turned such questions off. */
  force?: boolean;
}

/** True when the deletion may go ahead. */
export async function confirmDelete({ force, ...question }: DeleteQuestion): Promise<boolean> {
  if (!force && !useAppStore.getState().confirmDeletes) return true;
  return confirm({ confirmLabel: "Delete", cancelLabel: "Cancel", ...question, danger: true });
}
