/** Finds the country of a time zone or of a name in many languages, and formats countries in addresses. */
import { type CountryCode, getCountries } from "libphonenumber-js/min";
import { foldText } from "./text.ts";
import { canonicalZone, timeZonesOf } from "./zones.ts";

export type { CountryCode };

let zones: Map<string, CountryCode> | undefined;

/** Returns undefined for zones without a country, such as UTC. */
export function countryOfZone(zone: string): CountryCode | undefined {
  // Building the map takes about 60 ms, once.
  zones ??= new Map(
    getCountries().flatMap((code) => timeZonesOf(code).map((zone) => [zone, code])),
  );
  return zones.get(canonicalZone(zone));
}

export const isCountry = (code: string): code is CountryCode =>
  (getCountries() as string[]).includes(code);

const NAMES = new Intl.DisplayNames("en", { type: "region" });

export const countryName = (code: CountryCode): string => NAMES.of(code) ?? code;

/** Sorted by name. */
export const countryChoices = (): [code: CountryCode, name: string][] =>
  getCountries()
    .map((code): [CountryCode, string] => [code, countryName(code)])
    .sort(([, a], [, b]) => a.localeCompare(b));

const LANGUAGES = ["en", "de", "fr", "es", "it", "pt", "nl", "pl", "sv", "da", "nb", "fi", "ru"];
const OTHER_NAMES: [string, CountryCode][] = [
  ["usa", "US"],
  ["uk", "GB"],
  ["england", "GB"],
  ["scotland", "GB"],
  ["holland", "NL"],
  // Codes that people know from cars.
  ["d", "DE"],
  ["a", "AT"],
  ["f", "FR"],
  ["i", "IT"],
  ["e", "ES"],
];

let countries: Map<string, CountryCode> | undefined;

export function countryByName(text: string | null): CountryCode | undefined {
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

const POSTAL_CODE_FIRST = new Set<string | undefined>(
  "AD AL AR AT BA BE BG CH CY CZ DE DK DZ EE ES FI FR GR HR HU IS IT LI LT LU MA MC MD ME MK MX MY NL NO PH PL PT RO RS SE SI SK SM TN TR VA".split(
    " ",
  ),
);

/** "80331 München", but "Toronto ON M5H 2N2": each country has its own order. */
export function cityLine(
  { city, province, postal_code }: Record<"city" | "province" | "postal_code", string | null>,
  country: string | null,
): string {
  const parts = POSTAL_CODE_FIRST.has(countryByName(country))
    ? [postal_code, city, province]
    : [city, province, postal_code];
  return parts.filter(Boolean).join(" ");
}
