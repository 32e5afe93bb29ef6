/** Phone numbers that were kept as they were typed, when fewer of them could be read. */
import { numberOfExtension } from "../../domain/phone.ts";
import { accountCountry, typedPhone } from "../ground/settings/country.ts";
import type { Db } from "../ground/store/sqlite.ts";

/** Brings the numbers of an older backup to the present form, as updates have done with those of the account. */
export function readOlderNumbers(db: Db): void {
  for (const run of [readNumbers, dropDoubledCodes, noteExtensions]) run(db);
}

/** Reads them by the account's country, so that they can be texted and are known when they call. A landed step stands on this. */
export function readNumbers(db: Db): void {
  for (const column of ["phone", "phone_secondary"]) {
    const typed = db.all<{ place: number; phone: string }>(
      `SELECT rowid AS place, ${column} AS phone FROM contacts WHERE ${column} GLOB '[^+]*'`,
    );
    for (const { place, phone } of typed) {
      const number = typedPhone(db, phone);
      if (!number) continue;
      db.run(
        `UPDATE contacts SET ${column} = ?, ${column}_digits = ? WHERE rowid = ?`,
        number,
        number.slice(1),
        place,
      );
    }
  }
}

/** How stored numbers begin that have their country's code twice. None that exists is as long. */
const DOUBLED = [
  ["+49", "+49491[567]*", 14],
  ["+62", "+62628*", 14],
  ["+383", "+3833834*", 15],
] as const;

/** Mobile numbers without a plus, such as 491712345678, were taken for landlines. A landed step stands on this. */
export function dropDoubledCodes(db: Db): void {
  for (const column of ["phone", "phone_secondary"]) {
    for (const [code, beginning, length] of DOUBLED) {
      db.run(
        `UPDATE contacts SET ${column} = '+' || substr(${column}, ?1), ${column}_digits = substr(${column}, ?1)
         WHERE ${column} GLOB ?2 AND length(${column}) >= ?3`,
        code.length + 1,
        beginning,
        length,
      );
    }
  }
}

/**
 * Imports used to store numbers with their extension, by which nobody was known. Now it stands in the notes. A landed step
 * stands on this.
 */
export function noteExtensions(db: Db): void {
  const country = accountCountry(db);
  for (const column of ["phone", "phone_secondary"]) {
    const typed = db.all<{ place: number; phone: string }>(
      `SELECT rowid AS place, ${column} AS phone FROM contacts
       WHERE length(${column}_digits) > 7 AND ${column} GLOB '*[^-0-9 ()+./]*'`,
    );
    for (const { place, phone } of typed) {
      const number = numberOfExtension(phone, country);
      if (!number) continue;
      db.run(
        `UPDATE contacts SET ${column} = ?1, ${column}_digits = ?2,
           notes = concat_ws(char(10), nullif(notes, ''), ?3) WHERE rowid = ?4`,
        number,
        number.slice(1),
        phone,
        place,
      );
    }
  }
}
