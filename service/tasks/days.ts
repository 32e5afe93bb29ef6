/** Days without a time, which are stored as midnights of the account's time zone. */
import { dueTimeIn } from "../../domain/whole-days.ts";
import type { Tx } from "../store/account.ts";

/** When the account moves to another zone, what is due on a day stays on it. */
export function moveDays(tx: Tx, from: string, to: string): void {
  if (from === to) return;
  const tasks = tx.all<{ id: string; due_at: string }>(
    "SELECT id, due_at FROM tasks WHERE due_at IS NOT NULL AND end_at IS NULL",
  );
  for (const { id, due_at } of tasks) {
    const due = dueTimeIn(due_at, from, to);
    if (due !== due_at) tx.run("UPDATE tasks SET due_at = ? WHERE id = ?", due, id);
  }
  tx.run(
    "UPDATE task_series SET zone = ? WHERE zone = ? AND start_time = '00:00:00' AND seconds IS NULL",
    to,
    from,
  );
}
