/** The account's own clock. */
import { dateKeyInZone } from "../../../domain/zones.ts";
import { type Account, type Tx, timeIn } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";

/** Where the user's days begin and end. */
export function accountZone(db: Db): string {
  return db.get<{ timezone: string | null }>("SELECT timezone FROM users")?.timezone ?? "UTC";
}

/** The day that it is there. */
export const accountDay = (db: Account | Tx): string =>
  dateKeyInZone(Date.parse(timeIn(db)), accountZone(db));
