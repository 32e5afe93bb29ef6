/**
 * A family or a switchboard may share a number, and Twilio doesn't know whom the user calls there. So the contact is
 * stored before the call begins.
 */
import { DAY_MS } from "../../../domain/durations.ts";
import { phoneKey } from "../../../domain/phone.ts";
import { insert, type Tx } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { timeAfter } from "../../core/store/times.ts";

/** Twilio's clock may differ a little from the service's. */
const MARGIN_MS = 5 * 60_000;

/** The contact is null if the user only typed the number. */
export function rememberCalledContact(tx: Tx, to: string, contact_id: string | null): void {
  tx.run("DELETE FROM called_people WHERE created_at < ?", timeAfter(tx.now, -DAY_MS));
  insert(tx, "called_people", { phone_key: phoneKey(to), contact_id });
}

export function findCalledContact(db: Db, number: string | null, at: string): string | undefined {
  const called = db.get<{ contact_id: string | null }>(
    `SELECT contact_id FROM called_people WHERE phone_key = ?1 AND created_at BETWEEN ?2 AND ?3 AND deleted_at IS NULL
     ORDER BY abs(julianday(created_at) - julianday(?4)) LIMIT 1`,
    phoneKey(number),
    timeAfter(at, -MARGIN_MS),
    timeAfter(at, MARGIN_MS),
    at,
  );
  return called?.contact_id ?? undefined;
}
