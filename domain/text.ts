/** Text as searches compare it. */

/** Letters that are no others with an accent, by what people type who don't have them. Apostrophes come in many forms. */
const LETTERS: Record<string, string> = {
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
const SPELLED = Object.keys(LETTERS).join("");
const OTHERS = new RegExp(`[${SPELLED}'’‘ʼ]`, "g");

const MARK = "[\\p{M}\uFF9E\uFF9F]";
const TOO_MANY_MARKS = new RegExp(`(${MARK}{30})${MARK}+`, "gu");
const LONG = 1_000;

/**
 * Like `text.normalize(form)`, for text from strangers. That puts the marks on a letter in order, and takes a minute where half a
 * million stand on one. No language needs thirty, so further ones are dropped.
 */
export const normalized = (text: string, form: "NFC" | "NFKC" | "NFKD"): string =>
  (text.length < LONG ? text : text.replace(TOO_MANY_MARKS, "$1")).normalize(form);

/**
 * Lower case without accents; the values joined by one blank, empty ones left out. It is also stored beside records: who
 * changes it lets `foldAnew` (`service/ground/store/folded.ts`) run in a further step.
 */
export function foldText(...values: (string | null | undefined)[]): string {
  const text = values.filter(Boolean).join(" ");
  // Most are, and long lists are searched with every key.
  if (PLAIN.test(text)) return text.toLowerCase();
  return normalized(text, "NFKD")
    .replace(/[\u0300-\u036F]/g, "")
    .toLowerCase()
    .replace(OTHERS, (letter) => LETTERS[letter] ?? "");
}

/** As long as a whole name. */
const UNSPACED =
  /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー々]{2,6}$/u;

/**
 * What is typed into a search, word by word. "山田太郎" is stored as 太郎 and 山田, or the other way round, so there each
 * letter is looked for by itself.
 */
export const wordsOf = (query: string): string[] =>
  query
    .split(/\s+/)
    .filter(Boolean)
    .flatMap((word) => (UNSPACED.test(word) ? [...word] : [word]));

/** Of a text whose accents the index folds by itself: its words with other such letters, as they are typed without them. */
export function respelledWords(text: string | null): string | null {
  if (!text || !RESPELLED.test(text)) return null;
  const words = new Set(text.match(/[\p{L}\p{M}\p{N}]+/gu));
  return foldText([...words].filter((word) => RESPELLED.test(word)).join(" "));
}

const RESPELLED = new RegExp(`[${SPELLED}]`, "iu");

/** "Oak Ltd." has the full stop already that ends its sentence. */
export const asSentence = (text: string): string => (text.endsWith(".") ? text : `${text}.`);

const LONGEST_NAME = 100;

/**
 * A name that anybody could have typed, such as into a form. The shop's own mails begin with it, so it may neither lead
 * anywhere nor hold a letter of its own.
 */
export const plainName = (typed: string): string =>
  typed
    .slice(0, LONGEST_NAME)
    .replace(/\b(https?:\/*|www\.)/gi, "")
    .replace(/\.(?=\p{L}{2})/gu, ". ")
    .replace(/\s+/g, " ")
    .trim();
