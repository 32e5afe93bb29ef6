/** Countries as address lists name them: by their code, or in one of the languages in which most lists come. */
import { type CountryCode, getCountries } from "libphonenumber-js/min";
import { foldText } from "../text.ts";

const LANGUAGES = ["en", "de", "fr", "es", "it", "pt", "nl", "pl", "sv", "da", "nb", "fi", "ru"];
const OTHER_NAMES: [string, CountryCode][] = [
  ["usa", "US"],
  ["uk", "GB"],
  ["england", "GB"],
  ["scotland", "GB"],
  ["holland", "NL"],
  // As on cars.
  ["d", "DE"],
  ["a", "AT"],
  ["f", "FR"],
  ["i", "IT"],
  ["e", "ES"],
];

let countries: Map<string, CountryCode> | undefined;

export function countryNamed(text: string | null): CountryCode | undefined {
  if (!text) return undefined;
  countries ??= new Map([
    ...LANGUAGES.flatMap((language) => {
      const names = new Intl.DisplayNames(language, { type: "region" });
      return getCountries().map((code) => [foldText(names.of(code)), code] as const);
    }),
    ...getCountries().map((code) => [code.toLowerCase(), code] as const),
    ...OTHER_NAMES,
  ]);
  return countries.get(foldText(text.trim()));
}
