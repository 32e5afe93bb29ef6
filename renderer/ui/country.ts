/** The account's country. Phone numbers and addresses that name no country belong to it. */
import type { CountryCode } from "../../domain/countries.ts";

let country: CountryCode = "CA";

export function setHomeCountry(code: CountryCode): void {
  country = code;
}

export const homeCountry = (): CountryCode => country;
