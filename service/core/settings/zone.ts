/** Returns the account's time zone, and the present date there. */
import { dateKeyInZone } from "../../../domain/zones.ts";
import { type Account, type Tx, timeIn } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";

export function accountZone(db: Db): string {
  return db.get<{ timezone: string | null }>("SELECT timezone FROM users")?.timezone ?? "UTC";
}

export const accountDay = (db: Account | Tx): string =>
  dateKeyInZone(Date.parse(timeIn(db)), accountZone(db));
