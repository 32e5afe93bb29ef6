/** Reads, formats and compares phone numbers. They are stored in E.164. */
import {
  type CountryCode,
  getCountryCallingCode,
  parsePhoneNumberFromString,
} from "libphonenumber-js/min";

/**
 * Returns the stored form of a typed number. `country` applies to numbers without a country code. Returns an empty text
 * if the number can't be read. That includes numbers with an extension or a word, because the stored form would lose it.
 */
export function readPhone(text: string, country: CountryCode): string {
  const { number, hasExtension } = typedNumber(text, country);
  // In North America, no area code or exchange begins with 0 or 1. In many other countries they do.
  if (!number?.isPossible() || hasExtension || /^\+1(\d{3})?[01]/.test(number.number)) return "";
  // Elsewhere numbers have different lengths, so an invalid one may belong to another country.
  const isSure = /^\s*(\+|＋|00)/.test(text) || isAmerican(country) || number.isValid();
  return isSure ? number.number : "";
}

/**
 * Numbers that begin with the country code, but without a plus, because a spreadsheet has removed it. The library would
 * read them as numbers of the country that begin with these digits, which are shorter.
 */
const WITHOUT_PLUS = /^(?:DE49\d{10}|ID62\d{9}|XK3834\d{7})/;

/** Matches a number with words before or after it, such as "416-555-0101 (cell)". */
const NUMBER_IN_WORDS = /^\D{0,50}?(\+?\(?\d[\d\s()./-]{5,50}\d)\D{0,100}$/;

/** `hasExtension` is also true for words such as "(cell)", because these can't be dialled either. */
function typedNumber(text: string, country: CountryCode) {
  const alone = parseNumber(text, country);
  const number = alone ?? parseNumber(NUMBER_IN_WORDS.exec(text)?.[1] ?? "", country);
  // Until 2019, Mexican mobile numbers had a 1 after the country code. Texts to this form fail. A number that was typed
  // with a 1 at the start is from the US or Canada instead.
  const isOlderMexican = /^\+521\d{10}$/.test(number?.number ?? "") && !/^\D*1/.test(text);
  return {
    number: isOlderMexican ? parseNumber(`+52${number?.number.slice(4)}`, country) : number,
    hasExtension: !alone || Boolean(alone.ext),
  };
}

/** Most people write "0049" for "+49", even where they have to dial something else. */
function parseNumber(text: string, defaultCountry: CountryCode) {
  const digits = text.replace(/[\p{L}#;~,].*/su, "").replace(/\D/g, "");
  const lacksPlus = WITHOUT_PLUS.test(defaultCountry + digits);
  const beginning = lacksPlus ? /^[\s(]*(?=\d)/ : /^\s*00\s*(?=[1-9])/;
  return parsePhoneNumberFromString(text.replace(beginning, "+"), {
    defaultCountry,
    extract: false,
  });
}

/** Whether the text is a number with an extension, or with a word such as "(cell)". */
export const hasExtension = (text: string, country: CountryCode): boolean =>
  numberOfExtension(text, country) !== "";

/**
 * Returns the stored form of the number without its extension or word. Empty if the text has neither, or can't be read.
 */
export function numberOfExtension(text: string, country: CountryCode): string {
  const { number, hasExtension } = typedNumber(text, country);
  return number && hasExtension ? readPhone(number.number, country) : "";
}

/** Returns the last ten digits, by which numbers are compared. */
export function phoneKey(text: string | null | undefined): string {
  return (text ?? "").replace(/\D/g, "").slice(-10);
}

/**
 * Returns the digits to search for in stored numbers. Leaves out zeros at the start, because stored numbers have a
 * country code there.
 */
export function searchedDigits(typed: string): string {
  const digits = typed.replace(/\D/g, "");
  return digits.length > 6 ? digits.replace(/^0+/, "") : digits;
}

/**
 * Returns the digits that follow the country code, if the user types the start of a number as it is dialled within the
 * country: "612" for "06 12", because "+33612345678" is stored. Otherwise empty.
 */
export const digitsAfterCountryCode = (typed: string): string =>
  /^0([1-9]\d{2,4})$/.exec(typed.replace(/\D/g, ""))?.[1] ?? "";

/**
 * Formats a stored number for readers in a country. Typed there again, it gives the same number. Other texts stay
 * unchanged.
 */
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

/** Whether numbers in the country begin with +1. Their format is the same from Canada to Jamaica. */
export const isAmerican = (country: CountryCode): boolean => getCountryCallingCode(country) === "1";

/** Returns "06 12 34 56 78" for a stored French number. Empty for North American numbers and other texts. */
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

/** Returns the number that lists show. Many people only have a landline, which is the second number. */
export const listedPhone = ({ phone, phone_secondary: second }: PhoneOwner): string | null =>
  phone || second || null;

/**
 * Chooses the number from which calls are made by default. Prefers one that also receives calls, so that people can
 * call back.
 */
export const defaultCallerNumber = <
  Own extends { voice_default: number; voice_enabled: number; is_default: number },
>(
  numbers: readonly Own[],
): Own | undefined =>
  numbers.find(({ voice_default }) => voice_default) ??
  numbers.find(({ voice_enabled }) => voice_enabled) ??
  numbers.find(({ is_default }) => is_default) ??
  numbers[0];

/**
 * Twilio sends these numbers for hidden callers. Typed on a phone's keys, they spell ANONYMOUS, RESTRICTED and so on.
 */
const HIDDEN_NUMBERS = ["+266696687", "+7378742833", "+2562533", "+8656696", "+86282452253"];

/** Whether the caller hides the number. */
export const isHiddenCaller = (from: string): boolean =>
  !/^\+[1-9]\d{6,14}$/.test(from) || HIDDEN_NUMBERS.includes(from);

/** False for toll-free numbers, because they belong to no place. */
export const isUsLocalNumber = (stored: string): boolean =>
  parsePhoneNumberFromString(stored)?.country === "US" &&
  !/^\+18(00|88|77|66|55|44|33)/.test(stored);

/** True for satellite phones and the like, whose calls cost several dollars a minute. */
export const isSatelliteNumber = (stored: string): boolean =>
  parsePhoneNumberFromString(stored)?.isNonGeographic() ?? false;
