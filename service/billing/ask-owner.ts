/** Tasks for what happened by itself, and somebody has to decide about. */
import type { Tx } from "../ground/store/account.ts";
import { newTask } from "../tasks/fields.ts";
import { createTask } from "../tasks/tasks.ts";
import { customerOf } from "./customers.ts";
import type { BilledTo } from "./rows.ts";

export function askOwner(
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
      // Who was deleted since has paid all the same.
      ...(customerOf(tx, billed) && { contact_id, company_id }),
    }),
  );
}
