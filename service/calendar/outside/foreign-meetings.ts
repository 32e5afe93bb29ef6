/** Meetings of somebody else in the user's outside calendar. Only their organizer can move them. */
import type { TaskFields } from "../../../domain/api/tasks.ts";
import { refuse } from "../../core/refusal.ts";
import type { Tx } from "../../core/store/account.ts";
import { type TaskRow, taskById } from "../../tasks/rows.ts";
import { updateTask } from "../../tasks/tasks.ts";
import type { Provider } from "./connections.ts";
import { entryName } from "./entries.ts";

const PROVIDER_NAMES: Record<Provider, string> = {
  google: "Google Calendar",
  microsoft: "Outlook",
};

export const foreignMeetingText = (provider: Provider): string =>
  `This is somebody else's meeting in ${PROVIDER_NAMES[provider]}, so it stays at its time and place. Ask them to move it.`;

/**
 * Changes a task for the user, a workflow or an assistant. Refuses to move somebody else's meeting, because it would move
 * back a moment later.
 */
export function updateTaskUnlessForeign(
  tx: Tx,
  id: string,
  patch: TaskFields,
  scope?: "future",
): TaskRow {
  const task = taskById(tx, id);
  const isMoved = (["due_at", "end_at"] as const).some(
    (name) => patch[name] !== undefined && patch[name] !== task[name],
  );
  const event =
    isMoved &&
    tx.get<{ provider: Provider }>(
      `SELECT provider FROM outside_events WHERE entry = ? AND is_fixed = 1 AND fate IS NULL
         AND provider IN (SELECT provider FROM outside_calendars WHERE refresh_token IS NOT NULL)`,
      entryName(task),
    );
  if (event) throw refuse("CONFLICT", foreignMeetingText(event.provider));
  return updateTask(tx, id, patch, scope);
}
