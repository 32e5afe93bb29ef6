/** Phone numbers: one stored form (E.164), one shown form, and which number a person takes texts on. */
import {
  type CountryCode,
  getCountryCallingCode,
  parsePhoneNumberFromString,
} from "libphonenumber-js/min";

/**
 * The stored form of a typed number. Without a country code it is one of the country: of the account's, unless more is
 * known of whose it is. Empty when it can't be read, also for one with an extension, which the stored form would lose.
 */
export function readPhone(text: string, country: CountryCode): string {
  const number = typedNumber(text, country);
  // No American area or exchange begins with 0 or 1; many numbers elsewhere have these there.
  if (!number?.isPossible() || number.ext || /^\+1(\d{3})?[01]/.test(number.number)) return "";
  // Elsewhere they have all lengths, and what is no number there may be one of another country.
  const isSure = /^\s*(\+|＋|00)/.test(text) || isAmerican(country) || number.isValid();
  return isSure ? number.number : "";
}

/**
 * Mobile numbers of at least 11 digits that begin with their country's code, but without a plus, as spreadsheets leave
 * them. The library reads these as landlines. Shorter ones may be landlines that have lost their 0.
 */
const WITHOUT_PLUS = /^(?=..\d{11})(?:DE491[5-7]|ID628|XK3834)/;

/** Most people write "0049" for "+49", whatever has to be dialled where they are. */
function typedNumber(text: string, defaultCountry: CountryCode) {
  const lacksPlus = WITHOUT_PLUS.test(defaultCountry + text.replace(/\D/g, ""));
  const beginning = lacksPlus ? /^[\s(]*(?=\d)/ : /^\s*00\s*(?=[1-9])/;
  return parsePhoneNumberFromString(text.replace(beginning, "+"), {
    defaultCountry,
    extract: false,
  });
}

/** Whether that is all that keeps a typed number from being one. */
export const hasExtension = (text: string, country: CountryCode): boolean =>
  Boolean(typedNumber(text, country)?.ext);

/** The stored form of the number that an extension belongs to; empty for any other text. */
export function numberOfExtension(text: string, country: CountryCode): string {
  const number = typedNumber(text, country);
  return number?.ext ? readPhone(number.number, country) : "";
}

/** What two ways of writing one number have in common: its last ten digits, or all where there are fewer. */
export function phoneKey(text: string | null | undefined): string {
  return (text ?? "").replace(/\D/g, "").slice(-10);
}

/** What of a typed number, or of a part of one, stands in the stored form: it may have its country's code there. */
export function searchedDigits(typed: string): string {
  const digits = typed.replace(/\D/g, "");
  return digits.length > 6 ? digits.replace(/^0+/, "") : digits;
}

/**
 * Of a number that is begun as it is dialled at home, what stands right behind its country's code: of "06 12" for
 * +33612345678 the "612". Else empty.
 */
export const dialledAtHome = (typed: string): string =>
  /^0([1-9]\d{2,4})$/.exec(typed.replace(/\D/g, ""))?.[1] ?? "";

/** A stored number as people in a country read it. Typed back there, it gives the same number; other text stays as it is. */
export function formatPhone(
  stored: string | null | undefined,
  country: CountryCode = "CA",
): string {
  if (!stored) return "";
  const american = isAmerican(country) && /^\+1(\d{3})(\d{3})(\d{4})$/.exec(stored);
  if (american) return `(${american[1]}) ${american[2]}-${american[3]}`;
  const number = stored.startsWith("+") ? parsePhoneNumberFromString(stored) : undefined;
  return number?.isPossible() && number.number === stored ? number.formatInternational() : stored;
}

/** Whether numbers there begin with +1: they are written alike from Canada to Jamaica. */
export const isAmerican = (country: CountryCode): boolean => getCountryCallingCode(country) === "1";

/** "06 12 34 56 78" for a stored number of France, as its people write it. Empty for one of North America, and other text. */
export const nationalForm = (stored: string): string =>
  (/^\+[2-9]/.test(stored) && parsePhoneNumberFromString(stored)?.formatNational()) || "";

interface PhoneOwner {
  phone?: string | null;
  phone_secondary?: string | null;
  primary_phone?: string | null;
}

export function smsPhoneOf(contact: PhoneOwner): string | null {
  const { phone, phone_secondary: second, primary_phone: primary } = contact;
  return (primary === "phone_secondary" && second) || phone || second || null;
}

/** Which of the user's numbers calls go out from unless another is chosen: one that takes them, for who calls back. */
export const usualCaller = <
  Own extends { voice_default: number; voice_enabled: number; is_default: number },
>(
  numbers: readonly Own[],
): Own | undefined =>
  numbers.find(({ voice_default }) => voice_default) ??
  numbers.find(({ voice_enabled }) => voice_enabled) ??
  numbers.find(({ is_default }) => is_default) ??
  numbers[0];

/** What Twilio puts in the place of numbers that aren't told: ANONYMOUS, RESTRICTED and the like, typed on a phone. */
const UNTOLD = ["+266696687", "+7378742833", "+2562533", "+8656696", "+86282452253"];

/** Whether a caller keeps the number back. */
export const isHiddenCaller = (from: string): boolean =>
  !/^\+[1-9]\d{6,14}$/.test(from) || UNTOLD.includes(from);

/** Whether it belongs to a place in the US; toll-free numbers belong to none. */
export const isUsLocalNumber = (stored: string): boolean =>
  parsePhoneNumberFromString(stored)?.country === "US" &&
  !/^\+18(00|88|77|66|55|44|33)/.test(stored);

/** Satellite phones and the like, whose calls cost several dollars a minute. */
export const isOfNoCountry = (stored: string): boolean =>
  parsePhoneNumberFromString(stored)?.isNonGeographic() ?? false;
