/** Reads typed phone numbers and dates as people in the account's country write them. */
import type { CountryCode } from "../../../domain/countries.ts";
import { readPhone } from "../../../domain/phone.ts";
import { readDay, writesDayFirst } from "../../../domain/typed.ts";
import type { Db } from "../store/sqlite.ts";

/** Returns null if the country isn't known yet. */
export const knownCountry = (db: Db): CountryCode | null =>
  db.get<{ country: CountryCode | null }>("SELECT country FROM users")?.country ?? null;

/** Returns the country for phone numbers without a country code, and for addresses without a country. */
export const accountCountry = (db: Db): CountryCode => knownCountry(db) ?? "CA";

/** Converts a phone number to the form in which it is stored. Returns an empty text if it can't be read. */
export const typedPhone = (db: Db, text: string): string => readPhone(text, accountCountry(db));

/** Converts a typed date to YYYY-MM-DD. Returns null if it can't be read. */
export const typedDay = (db: Db, text: string): string | null =>
  readDay(text, writesDayFirst(accountCountry(db)));
