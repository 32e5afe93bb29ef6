/** Phone numbers that were kept as they were typed, when only American ones could be read without a country code. */
import { typedPhone } from "../ground/settings/country.ts";
import type { Db } from "../ground/store/sqlite.ts";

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
