/** Reads and formats phone numbers as usual in the account's country. */
import { countryName } from "../../domain/countries.ts";
import * as phones from "../../domain/phone.ts";
import { homeCountry } from "./country.ts";

export const readPhone = (typed: string): string => phones.readPhone(typed, homeCountry());

export const hasExtension = (typed: string): boolean => phones.hasExtension(typed, homeCountry());

export const formatPhone = (stored: string | null | undefined): string =>
  phones.formatPhone(stored, homeCountry());

/** The countries whose numbers need no country code, for sentences that begin with "Outside". */
export const homeOfNumbers = (): string =>
  phones.isAmerican(homeCountry()) ? "the US and Canada" : countryName(homeCountry());
