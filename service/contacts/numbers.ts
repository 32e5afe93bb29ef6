/** Corrects phone numbers that earlier versions stored in another form. */
import { numberOfExtension } from "../../domain/phone.ts";
import { accountCountry, typedPhone } from "../core/settings/country.ts";
import type { Db } from "../core/store/sqlite.ts";

/** Corrects the numbers of an older backup, as migrations have done in the account. */
export function readOlderNumbers(db: Db): void {
  for (const run of [readNumbers, dropDoubledCodes, noteExtensions]) run(db);
}

/**
 * Reads typed numbers by the account's country, so that they get texts and callers are recognized. A migration uses
 * this.
 */
export function readNumbers(db: Db): void {
  for (const column of ["phone", "phone_secondary"]) {
    const typed = db.all<{ rowid: number; phone: string }>(
      `SELECT rowid, ${column} AS phone FROM contacts WHERE ${column} GLOB '[^+]*'`,
    );
    for (const { rowid, phone } of typed) {
      const number = typedPhone(db, phone);
      if (!number) continue;
      db.run(
        `UPDATE contacts SET ${column} = ?, ${column}_digits = ? WHERE rowid = ?`,
        number,
        number.slice(1),
        rowid,
      );
    }
  }
}

/**
 * The country code, beginning and minimum length of numbers that contain their code twice. No real number is as long:
 * in Leer, +49 491 is followed by up to 8 digits.
 */
const DOUBLED = [
  ["+49", "+4949*", 15],
  ["+62", "+6262*", 14],
  ["+383", "+3833834*", 15],
] as const;

/**
 * Numbers without a plus, such as 491712345678, were taken for landlines and got the code twice. Migrations use this.
 */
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
 * Imports used to store numbers with their extension, or with a word such as "(cell)", so callers weren't recognized
 * and no text could be sent. The notes keep these now. Migrations use this.
 */
export function noteExtensions(db: Db): void {
  const country = accountCountry(db);
  for (const column of ["phone", "phone_secondary"]) {
    const typed = db.all<{ rowid: number; phone: string }>(
      `SELECT rowid, ${column} AS phone FROM contacts
       WHERE length(${column}_digits) > 7 AND ${column} GLOB '*[^-0-9 ()+./]*'`,
    );
    for (const { rowid, phone } of typed) {
      const number = numberOfExtension(phone, country);
      if (!number) continue;
      db.run(
        `UPDATE contacts SET ${column} = ?1, ${column}_digits = ?2,
           notes = concat_ws(char(10), nullif(notes, ''), ?3) WHERE rowid = ?4`,
        number,
        number.slice(1),
        phone,
        rowid,
      );
    }
  }
}
