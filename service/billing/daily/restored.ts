import { dateKeyInZone } from "../../../domain/zones.ts";
import { accountZone } from "../../ground/settings/zone.ts";
import { restoredAt } from "../../ground/store/restored.ts";
import type { Db } from "../../ground/store/sqlite.ts";

/** A backup that was put back doesn't know what has gone out since it was made. Nobody gets it twice. */
export function mayHaveGoneOut(db: Db, day: string): boolean {
  const restored = restoredAt(db);
  return restored !== undefined && day <= dateKeyInZone(Date.parse(restored), accountZone(db));
}
