/** Creates tasks for problems that came up by themselves, and that the owner has to decide about. */
import type { Tx } from "../core/store/account.ts";
import { newTask } from "../tasks/fields.ts";
import { createTask } from "../tasks/tasks.ts";
import { customerOf } from "./customers.ts";
import type { BilledTo } from "./rows.ts";

export function createOwnerTask(
  tx: Tx,
  billed: BilledTo,
  { title, description }: { title: string; description: string },
): void {
  const { contact_id, company_id } = billed;
  createTask(
    tx,
    newTask.parse({
      title: title.slice(0, 200),
      description,
      due_at: tx.now,
      // The customer may have been deleted since.
      ...(customerOf(tx, billed) && { contact_id, company_id }),
    }),
  );
}
