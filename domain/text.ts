/** Prepares text for searching and comparing. */

/**
 * Special letters and what people type instead. Unicode doesn't treat them as letters with an accent. Apostrophes have
 * several forms and are removed.
 */
const SPECIAL_LETTERS: Record<string, string> = {
  ł: "l",
  ø: "o",
  đ: "d",
  ð: "d",
  þ: "th",
  æ: "ae",
  œ: "oe",
  ß: "ss",
  ı: "i",
};
const PLAIN = /^[ -&(-~]*$/;
const SPECIAL_CHARACTERS = Object.keys(SPECIAL_LETTERS).join("");
const SPECIAL_OR_APOSTROPHE = new RegExp(`[${SPECIAL_CHARACTERS}'’‘ʼ]`, "g");

const MARK = "[\\p{M}\uFF9E\uFF9F]";
const TOO_MANY_MARKS = new RegExp(`(${MARK}{30})${MARK}+`, "gu");
const SAFE_LENGTH = 1_000;

/**
 * Like `text.normalize(form)`, but safe for text from strangers: half a million accents on one letter would take a
 * minute. No language needs thirty of them, so the others are removed.
 */
export const safeNormalize = (text: string, form: "NFC" | "NFKC" | "NFKD"): string =>
  (text.length < SAFE_LENGTH ? text : text.replace(TOO_MANY_MARKS, "$1")).normalize(form);

/**
 * Returns lower case text without accents, for comparing. The values are joined with spaces, and empty ones left out.
 * The result is also stored beside records. If you change this function, add a migration that calls `foldAgain`
 * (`service/core/store/folded.ts`).
 */
export function foldText(...values: (string | null | undefined)[]): string {
  const text = values.filter(Boolean).join(" ");
  // Most texts are plain, and long lists are searched at every key press, so this has to be fast.
  if (PLAIN.test(text)) return text.toLowerCase();
  return safeNormalize(text, "NFKD")
    .replace(/[\u0300-\u036F]/g, "")
    .toLowerCase()
    .replace(SPECIAL_OR_APOSTROPHE, (letter) => SPECIAL_LETTERS[letter] ?? "");
}

/** Returns the text as `foldText` does, with one space in place of punctuation. */
export const foldWords = (text: string | null | undefined): string =>
  foldText(text)
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim();

/** Returns the different words of a list, as `foldText` writes them. */
export const wordSet = (list: string): Set<string> => new Set(foldText(list).trim().split(/\s+/));

/** As many characters as a whole name has. */
const UNSPACED =
  /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー々]{2,6}$/u;

/**
 * Splits a search into words. Chinese, Japanese and Korean names have no spaces, and may be stored with the last name
 * first, so each character counts as a word.
 */
export const splitWords = (query: string): string[] =>
  query
    .split(/\s+/)
    .filter(Boolean)
    .flatMap((word) => (UNSPACED.test(word) ? [...word] : [word]));

/**
 * Returns only the words with special letters such as "ł", as people type them without these. The index itself ignores
 * normal accents.
 */
export function wordsWithSpecialLetters(text: string | null): string | null {
  if (!text || !HAS_SPECIAL_LETTER.test(text)) return null;
  const words = new Set(text.match(/[\p{L}\p{M}\p{N}]+/gu));
  return foldText([...words].filter((word) => HAS_SPECIAL_LETTER.test(word)).join(" "));
}

const HAS_SPECIAL_LETTER = new RegExp(`[${SPECIAL_CHARACTERS}]`, "iu");

/** Adds a full stop unless the text ends with one, as "Oak Ltd." does. */
export const asSentence = (text: string): string => (text.endsWith(".") ? text : `${text}.`);

const MAX_NAME_LENGTH = 100;

/**
 * Cleans a name that a stranger may have typed. The shop's emails begin with it, so it must contain neither a link nor
 * a whole message.
 */
export const cleanName = (typed: string): string =>
  typed
    .slice(0, MAX_NAME_LENGTH)
    .replace(/\b(https?:\/*|www\.)/gi, "")
    .replace(/\.(?=\p{L}{2})/gu, ". ")
    .replace(/\s+/g, " ")
    .trim();
