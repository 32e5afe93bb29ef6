/** Whom a row of an imported file is about, and who that is in the account. */
import { type ImportContactRow, normalizeImportEmail } from "../../domain/import/contacts.ts";
import { normalizePhone } from "../../domain/phone.ts";
import { foldText } from "../../domain/text.ts";
import type { Db } from "../store/sqlite.ts";

export interface Person {
  email: string | null;
  /** Folded; empty for one who is known only by a number. */
  name: string;
  /** The last ten digits of each, for one without an address. */
  phones: string[];
  isNameless: boolean;
}

/** Null for a row that says too little. */
export function personOf(row: ImportContactRow): Person | null {
  const email = normalizeImportEmail(row.email);
  const phones = email
    ? []
    : [row.phone, row.phone_secondary].flatMap((phone) => (phone ? lastDigits(phone) : []));
  if (!row.first_name && !email && phones.length === 0) return null;
  const name = foldText(row.first_name, row.last_name);
  return { email, name, phones, isNameless: !email && !name };
}

function lastDigits(phone: string): string[] {
  const digits = (normalizePhone(phone) || phone).replace(/\D/g, "").slice(-10);
  return digits ? [digits] : [];
}

/** By address, else by name and number, by the number alone for who has no name, or by the name alone. */
export function findPerson(db: Db, { email, name, phones }: Person): string | undefined {
  if (email) {
    const sql = `SELECT id FROM contacts WHERE lower(email) = ? AND deleted_at IS NULL
      ORDER BY created_at, id LIMIT 1`;
    return db.get<{ id: string }>(sql, email)?.id;
  }
  if (phones.length === 0) {
    const sql = `SELECT id FROM contacts WHERE searchable_text = ? AND deleted_at IS NULL
      AND email IS NULL AND phone_digits IS NULL AND phone_secondary_digits IS NULL
      ORDER BY created_at, id LIMIT 1`;
    return db.get<{ id: string }>(sql, name)?.id;
  }
  const [first, second = first] = phones;
  // One search by each index; a single condition with OR would read every contact.
  const reachedBy = (column: string) =>
    `SELECT id, first_name, last_name, created_at FROM contacts
     WHERE deleted_at IS NULL AND substr(${column}, -10) IN (?1, ?2)`;
  const reached = db.all<{ id: string; first_name: string; last_name: string | null }>(
    `${reachedBy("phone_digits")} UNION ${reachedBy("phone_secondary_digits")} ORDER BY created_at, id`,
    first,
    second,
  );
  return reached.find((other) => !name || foldText(other.first_name, other.last_name) === name)?.id;
}
