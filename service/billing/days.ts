/** The account's own calendar. */
import { dateKeyInZone } from "../../domain/zones.ts";
import type { Account, Tx } from "../store/account.ts";
import { accountZone } from "../tasks/dates.ts";

/** The day that it is there. */
export function accountDay(db: Account | Tx): string {
  const now = typeof db.now === "string" ? Date.parse(db.now) : db.now().getTime();
  return dateKeyInZone(now, accountZone(db));
}
