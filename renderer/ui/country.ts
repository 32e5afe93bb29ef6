/** The account's country: whose phone numbers need no country code, and where addresses lie that name none. */
import type { CountryCode } from "../../domain/countries.ts";

let country: CountryCode = "CA";

/** As the account's record tells it. */
export function setHomeCountry(code: CountryCode): void {
  country = code;
}

export const homeCountry = (): CountryCode => country;
