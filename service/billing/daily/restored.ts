import { dateKeyInZone } from "../../../domain/zones.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import { restoredAt } from "../../ground/store/restored.ts";
import type { Db } from "../../ground/store/sqlite.ts";

/**
 * A restored backup doesn't know what was sent after it was made. So all that was due before the restore counts as
 * sent.
 */
export function mayHaveBeenSent(db: Db, day: string): boolean {
  const restored = restoredAt(db);
  return restored !== undefined && day <= dateKeyInZone(Date.parse(restored), accountZone(db));
}
