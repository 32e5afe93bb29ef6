/** Where the account is, and what people mean there by what they type. */
import type { CountryCode } from "../../../domain/countries.ts";
import { readPhone } from "../../../domain/phone.ts";
import { readDay, writesDayFirst } from "../../../domain/typed.ts";
import type { Db } from "../store/sqlite.ts";

/** Null while nothing tells it. */
export const knownCountry = (db: Db): CountryCode | null =>
  db.get<{ country: CountryCode | null }>("SELECT country FROM users")?.country ?? null;

/** Numbers without a country code are of this country, and addresses that name none lie there. */
export const accountCountry = (db: Db): CountryCode => knownCountry(db) ?? "CA";

/** The stored form of a typed or stored number, as people where the account is mean it; empty when it can't be read. */
export const typedPhone = (db: Db, text: string): string => readPhone(text, accountCountry(db));

/** A typed day as YYYY-MM-DD; null when it can't be read. */
export const typedDay = (db: Db, text: string): string | null =>
  readDay(text, writesDayFirst(accountCountry(db)));
