/** Creates tasks for what happened by itself, or what a guest answered, if the owner has to decide about it. */
import { TASK_FIELDS } from "../../domain/fields/tasks.ts";
import { withoutDeletedLinks } from "../core/records/links.ts";
import type { Tx } from "../core/store/account.ts";
import { createTask } from "./tasks.ts";

interface Customer {
  contact_id?: string | null;
  company_id?: string | null;
}

/** The task is due now, so that Home, the notices and the agenda show it. */
export function createOwnerTask(
  tx: Tx,
  { contact_id, company_id }: Customer,
  { title, notes }: { title: string; notes: string },
): void {
  createTask(tx, {
    title: title.slice(0, TASK_FIELDS.title.maxLength),
    notes: notes.slice(0, TASK_FIELDS.notes.maxLength),
    due_at: tx.now,
    ...withoutDeletedLinks(tx, { contact_id, company_id }),
  });
}
