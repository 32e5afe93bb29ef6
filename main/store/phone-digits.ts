/** Stores phone numbers also as digits, because users write them in different forms. */
import type { DatabaseSync } from "node:sqlite";
import { setFlag, transaction } from "./run-once.ts";

const FLAG = "phone_normalized_v2";
const LOG = "[migration] phone_normalized:";

const HAS_PHONE = "phone IS NOT NULL AND phone <> ''";
const NEEDS_DIGITS = `(${HAS_PHONE} AND coalesce(phone_normalized, '') = '')
  OR (coalesce(phone_secondary, '') <> '' AND coalesce(phone_secondary_normalized, '') = '')`;
const WITHOUT_DIGITS = `(phone IS NOT NULL AND phone_normalized IS NULL)
  OR (phone_secondary IS NOT NULL AND phone_secondary_normalized IS NULL)`;

export function digitsOnly(value: unknown): string | null {
  return value === null ? null : String(value).replace(/[^0-9]/g, "");
}

export function probeDigitsOnly(db: DatabaseSync): void {
  try {
    const probe = db.prepare("SELECT digits_only('(555) 010-0199') AS digits").get();
    console.debug(`${LOG} digits_only() probe = "${probe?.digits}" (expected "5550100199")`);
  } catch (error) {
    console.error(`${LOG} digits_only() function NOT registered — backfill will fail:`, error);
  }
}

export function fillPhoneDigits(db: DatabaseSync): void {
  const flag = db.prepare("SELECT value FROM settings WHERE key = ?").get(FLAG)?.value;
  const needed = countContacts(db, NEEDS_DIGITS);
  console.debug(
    `${LOG} flag = ${flag ?? "(absent)"}, rows needing backfill = ${needed}, will run = ${needed > 0}`,
  );
  if (needed > 0) fillMissingDigits(db);
  else if (!flag) {
    setFlag(db, FLAG);
    console.debug(`${LOG} nothing to backfill — flag set for telemetry`);
  }
}

function fillMissingDigits(db: DatabaseSync): void {
  const withPhone = countContacts(db, HAS_PHONE);
  const filled = countContacts(db, `${HAS_PHONE} AND coalesce(phone_normalized, '') <> ''`);
  console.debug(
    `${LOG} pre-state — ${withPhone} contact(s) with a phone, ${filled} already had phone_normalized`,
  );
  try {
    const { changes } = db
      .prepare(
        `UPDATE contacts SET phone_normalized = digits_only(phone),
           phone_secondary_normalized = digits_only(phone_secondary) WHERE ${WITHOUT_DIGITS}`,
      )
      .run();
    console.debug(`${LOG} backfill UPDATE complete — ${changes} row(s) touched`);
  } catch (error) {
    console.error(`${LOG} backfill UPDATE FAILED:`, error);
    throw error;
  }

  const sample = db
    .prepare(`SELECT id, phone, phone_normalized FROM contacts WHERE ${HAS_PHONE} LIMIT 5`)
    .all();
  if (sample.length > 0) {
    console.debug(`${LOG} sample (first 5 contacts with a phone):`, sample);
  } else {
    console.debug(`${LOG} no contacts with a phone in this DB — nothing to backfill`);
  }

  const remaining = countContacts(db, WITHOUT_DIGITS);
  console.debug(`${LOG} post-state — ${remaining} row(s) still unpopulated after backfill`);
  if (remaining === 0) setFlag(db, FLAG);
  else {
    console.warn(
      `${LOG} NOT setting flag — ${remaining} row(s) remain unpopulated; will retry on next launch`,
    );
  }
}

function countContacts(db: DatabaseSync, condition: string): number {
  return db.prepare(`SELECT count(*) AS n FROM contacts WHERE ${condition}`).get()?.n as number;
}

export function linkOrphanTexts(db: DatabaseSync): void {
  try {
    const orphans = db
      .prepare(
        `SELECT id, digits_only(from_number) AS digits FROM sms_messages
         WHERE direction = 'inbound' AND contact_id IS NULL AND from_number <> ''`,
      )
      .all();
    console.debug(
      `[migration] sms_messages backfill: ${orphans.length} inbound row(s) with contact_id IS NULL`,
    );
    if (orphans.length === 0) return;

    const contactOf = phoneIndex(db);
    const link = db.prepare("UPDATE sms_messages SET contact_id = ? WHERE id = ?");
    let matched = 0;
    transaction(db, () => {
      for (const { id, digits } of orphans) {
        const contact = contactOf(digits as string);
        if (contact === undefined) continue;
        link.run(contact, id as number);
        matched++;
      }
    });
    console.debug(
      `[migration] sms_messages backfill: matched ${matched} of ${orphans.length} orphan row(s) to existing contacts`,
    );
  } catch (error) {
    console.error("[migration] sms_messages backfill FAILED:", error);
  }
}

/**
 * Returns a function that finds the first contact with a number. Only the last ten digits count, because some numbers
 * lack the country code.
 */
function phoneIndex(db: DatabaseSync): (digits: string) => number | undefined {
  const first = new Map<string, number>();
  const contacts = db
    .prepare("SELECT id, phone_normalized, phone_secondary_normalized FROM contacts ORDER BY id")
    .all();
  for (const { id, ...phones } of contacts) {
    for (const digits of Object.values(phones) as (string | null)[]) {
      const key = digits && lastTenDigits(digits);
      if (key && !first.has(key)) first.set(key, id as number);
    }
  }
  return (digits) => first.get(lastTenDigits(digits));
}

function lastTenDigits(digits: string): string {
  return digits.slice(-10);
}
