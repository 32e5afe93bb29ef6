import { dateKeyInZone } from "../../../domain/zones.ts";
import { accountZone } from "../../core/settings/zone.ts";
import { restoredAt } from "../../core/store/restored.ts";
import type { Db } from "../../core/store/sqlite.ts";

/**
 * A restored backup doesn't know what was sent after it was made. So all that was due before the restore counts as
 * sent.
 */
export function mayHaveBeenSent(db: Db, day: string): boolean {
  const restored = restoredAt(db);
  return restored !== undefined && day <= dateKeyInZone(Date.parse(restored), accountZone(db));
}
