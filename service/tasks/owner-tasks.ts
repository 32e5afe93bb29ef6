/** Creates tasks for what happened by itself, or what a guest answered, if the owner has to decide about it. */
import { DAY_MS } from "../../domain/durations.ts";
import { TASK_FIELDS } from "../../domain/fields/tasks.ts";
import { withoutDeletedLinks } from "../core/records/links.ts";
import { type Tx, update } from "../core/store/account.ts";
import { timeAfter } from "../core/store/times.ts";
import { createTask } from "./tasks.ts";

interface Customer {
  contact_id?: string | null;
  company_id?: string | null;
}

interface OwnerTask {
  title: string;
  notes: string;
}

const titleOf = ({ title }: OwnerTask) => title.slice(0, TASK_FIELDS.title.maxLength);

/** The task is due now, so that Home, the notices and the agenda show it. */
export function createOwnerTask(
  tx: Tx,
  { contact_id, company_id }: Customer,
  task: OwnerTask,
): void {
  createTask(tx, {
    title: titleOf(task),
    notes: task.notes.slice(0, TASK_FIELDS.notes.maxLength),
    due_at: tx.now,
    ...withoutDeletedLinks(tx, { contact_id, company_id }),
  });
}

/**
 * For answers that a guest can change again and again: creates one task, which is done whenever `isNeeded` is false. So
 * guests can't fill the owner's list, and it shows only what still holds.
 */
export function updateOwnerTask(
  tx: Tx,
  customer: Customer,
  task: OwnerTask,
  isNeeded: boolean,
): void {
  const { contact_id } = withoutDeletedLinks(tx, { contact_id: customer.contact_id });
  // A customer who overpays the same amount twice has two such tasks. The one that has to change comes first.
  const existing = tx.get<{ id: string; completed_at: string | null }>(
    `SELECT id, completed_at FROM tasks
     WHERE contact_id IS ? AND title = ? AND kind = 'task' AND deleted_at IS NULL
     ORDER BY (completed_at IS NULL) = ?, completed_at DESC, created_at`,
    contact_id ?? null,
    titleOf(task),
    Number(isNeeded),
  );
  if (!existing && isNeeded) createOwnerTask(tx, customer, task);
  if (!existing || isNeeded === (existing.completed_at === null)) return;
  update(tx, "tasks", existing.id, { completed_at: isNeeded ? null : tx.now });
}

/** Adds the lines to a task with this title from the last day, or creates it, so that hundreds of them need one task. */
export function addToOwnerTask(tx: Tx, task: OwnerTask, lines: string[]): void {
  const recent = tx.get<{ id: string; description: string | null }>(
    `SELECT id, description FROM tasks
     WHERE contact_id IS NULL AND title = ? AND kind = 'task' AND completed_at IS NULL AND deleted_at IS NULL
       AND created_at > ?`,
    titleOf(task),
    timeAfter(tx.now, -DAY_MS),
  );
  const notes = [recent?.description ?? `${task.notes}\n`, ...lines].join("\n");
  if (recent) {
    update(tx, "tasks", recent.id, { description: notes.slice(0, TASK_FIELDS.notes.maxLength) });
  } else createOwnerTask(tx, {}, { ...task, notes });
}

/** Says why a guest has declined. */
export const reasonOf = (reason: string | null): string =>
  reason ? `They wrote: “${reason}”` : "They gave no reason.";
