/** Decodes UTF-8, UTF-16 with a byte order mark, or the code page of a spreadsheet on Windows or a Mac. */
export function decodeTextFile(
  bytes: Uint8Array,
  language = Intl.DateTimeFormat().resolvedOptions().locale,
): string {
  const text = decode(bytes, language);
  if (text.includes("\0")) {
    throw new Error("This file is not text. Save it as CSV (UTF-8).");
  }
  // Excel writes "sep=;" into the first line to name the delimiter. The next line shows the delimiter anyway.
  return text.replace(/^\s*"?sep=.?"?\s*\n/i, "");
}

function decode(bytes: Uint8Array, language: string): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder(codePageOf(bytes, language)).decode(bytes);
  }
}

/** Windows-1252 comes first because it is the most common one. */
const CODE_PAGES: [page: string, languages: string][] = [
  ["windows-1252", ""],
  ["windows-1250", "pl cs sk hu hr sl bs ro sq"],
  ["windows-1251", "ru uk be bg sr mk kk"],
  ["windows-1253", "el"],
  ["windows-1254", "tr az"],
  ["windows-1255", "he iw yi"],
  ["windows-1256", "ar fa ur"],
  ["windows-874", "th"],
  ["macintosh", ""],
  ["windows-1257", "lt lv et"],
  ["shift_jis", "ja"],
  ["gbk", "zh"],
  ["euc-kr", "ko"],
];
const SAMPLE_BYTES = 200_000;

/**
 * Matches characters that appear when text is decoded with the wrong code page: symbols within words, letters of two
 * scripts, several accents in a row, or capital letters within words. "Köln" from a Mac becomes "Kšln", but in real
 * names such as Miloš, š stands beside a vowel. "Muñoz", "Ramón", "García" and "Noël" become "Mu–oz", "Ram—n", "Garc’a"
 * and "No‘l".
 */
const ODD_CHARACTERS =
  /\ufffd|(?<![\p{L}\p{M}])\p{M}|[ｦ-ﾟ](?=\p{Script=Han})|(?<=\p{Script=Han})[ｦ-ﾟ]|(?<=\p{L})(?![’‘“”–—…])[^\p{L}\p{M}\s -~]|(?![’‘“”–—…€£©®°§«»„‚])[^\p{L}\p{M}\s -~](?=\p{L})|(?<=[A-Za-zÀ-ÿ])(?!\p{Script=Latin})\p{L}|(?!\p{Script=Latin})\p{L}(?=[A-Za-zÀ-ÿ])|[À-ÿ]{3}|(?<=\p{Ll})\p{Lu}|(?<=\p{Lu})(?![A-Z])\p{Lu}(?=\p{Ll})|(?<=[b-df-hj-np-tv-xzB-DF-HJ-NP-TV-XZ])[šžśźżľ](?![aeiouyà-ž])|(?<=\p{Lu}\p{Ll}{0,9})(?:[–—](?=\p{Ll}{1,3}(?!\p{L}))|’(?=(?:a|\p{Ll}{1,4}ez)(?!\p{L}))|‘(?!i))/gu;

/**
 * Chooses the code page with the fewest odd characters. If several are equal, the one of the computer's language wins.
 */
function codePageOf(bytes: Uint8Array, language: string): string {
  const beginning = bytes.subarray(0, SAMPLE_BYTES);
  const isLocal = (languages: string) => languages.split(" ").includes(language.slice(0, 2));
  const pages = CODE_PAGES.toSorted(([, a], [, b]) => Number(isLocal(b)) - Number(isLocal(a)));
  const oddities = pages.map(
    ([page]) => new TextDecoder(page).decode(beginning).match(ODD_CHARACTERS)?.length ?? 0,
  );
  return pages[oddities.indexOf(Math.min(...oddities))]?.[0] ?? "windows-1252";
}
