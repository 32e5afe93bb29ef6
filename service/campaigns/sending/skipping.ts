/** Whether somebody has answered already, in one of the ways that a step names. */
import type { Db } from "../../store/sqlite.ts";
import type { Recipient } from "./recipients.ts";
import type { Step } from "./steps.ts";

export function hasAnswered(db: Db, recipient: Recipient, { skip }: Step): boolean {
  const { contact_id, opened_at, clicked_at, replied_at, last_at, joined_in, created_at } =
    recipient;
  const since = (time: string | null) => time !== null && (!last_at || time >= last_at);
  const contact = db.get<{ status_id: string | null }>(
    "SELECT status_id FROM contacts WHERE id = ?",
    contact_id,
  );
  const hasMet = () =>
    db.get(
      "SELECT 1 FROM tasks WHERE contact_id = ? AND kind = 'meeting' AND created_at >= ? AND deleted_at IS NULL LIMIT 1",
      contact_id,
      created_at,
    ) !== undefined;
  return Boolean(
    (skip.open && since(opened_at)) ||
      (skip.click && since(clicked_at)) ||
      (skip.reply && replied_at) ||
      (skip.status && (contact?.status_id ?? null) !== joined_in) ||
      (skip.meeting && hasMet()),
  );
}
