import { MEETING_LOCATIONS } from "../../domain/meetings.ts";
import type { Tx } from "../core/store/account.ts";
import type { LinkKind } from "./places.ts";

/**
 * Call this when dates leave the series `root` for another customer, and go on as the task or series `id`. They get a
 * video meeting of their own, because the one of the series ends with it, and its customer knows the link.
 */
export function separateLinks(tx: Tx, root: string, id: string): void {
  const links = tx.all<{ kind: LinkKind; url: string }>(
    `SELECT kind, url FROM booking_links l JOIN bookings b ON b.id = l.booking_id
     WHERE b.task_id = ? AND url IS NOT NULL`,
    root,
  );
  for (const { kind, url } of links) {
    // The name of the kind stands for a link that is still missing.
    const { label } = MEETING_LOCATIONS[kind];
    tx.run(
      "UPDATE tasks SET location = ?1 WHERE location = ?2 AND (id = ?3 OR recurrence_root = ?3)",
      label,
      url,
      id,
    );
    tx.run(
      "UPDATE task_series SET location = ? WHERE location = ? AND root_id = ?",
      label,
      url,
      id,
    );
  }
}
