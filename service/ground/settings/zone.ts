/** The account's own clock. */
import { dateKeyInZone } from "../../../domain/zones.ts";
import type { Account, Tx } from "../store/account.ts";
import type { Db } from "../store/sqlite.ts";

/** Where the user's days begin and end. */
export function accountZone(db: Db): string {
  return db.get<{ timezone: string | null }>("SELECT timezone FROM users")?.timezone ?? "UTC";
}

/** The day that it is there. */
export function accountDay(db: Account | Tx): string {
  const now = typeof db.now === "string" ? Date.parse(db.now) : db.now().getTime();
  return dateKeyInZone(now, accountZone(db));
}
