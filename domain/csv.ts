/** Writes CSV files that spreadsheets can open safely, because no cell is run as a formula. */

export type CsvValue = string | number | null | undefined;

/** Starts with the UTF-8 byte order mark, so that Excel reads accents correctly. */
export function csvFile(columns: string[], rows: CsvValue[][]): string {
  return `\ufeff${[columns, ...rows].map((row) => row.map(csvCell).join(",")).join("\r\n")}`;
}

const FORMULA = /^[=+\-@\t\r]/;
const NEGATIVE_NUMBER = /^-\d+(\.\d+)?$/;

export function csvCell(value: CsvValue): string {
  // Spreadsheets ignore null characters, so a formula could hide behind one.
  const text = String(value ?? "").replaceAll("\0", "");
  const isFormula = FORMULA.test(text) && !NEGATIVE_NUMBER.test(text);
  const inside = replaceInnerFormulas(text, (quotes) => `'${quotes}`);
  const guarded = isFormula ? `'${inside}` : inside;
  return /[",\r\n]/.test(guarded) ? `"${guarded.replaceAll('"', '""')}"` : guarded;
}

/** Removes the quote that `csvCell` has added to texts that look like formulas, such as phone numbers. */
export function unguardCell(text: string): string {
  const plain = text.startsWith("'") && FORMULA.test(text.slice(1)) ? text.slice(1) : text;
  return replaceInnerFormulas(plain, (quotes) => quotes.replace(/^'/, ""));
}

const INNER_FORMULA = /([;\t\r\n])('*"*)([=+\-@])(?= *[\p{L}\p{N}"'([{$.\\#_=+\-@])/gu;

/**
 * Spreadsheets in much of Europe split cells at semicolons, and every line of a text. So a formula can also begin in
 * the middle of a text. Smileys and lists such as "- oak" are no formulas.
 */
function replaceInnerFormulas(text: string, change: (quotes: string) => string): string {
  return text.replace(INNER_FORMULA, (found, mark, quotes, sign, at) => {
    const isListed = /[\r\n]/.test(mark) && sign !== "=";
    return isListed && !hasCallInLine(text, at + 1) ? found : mark + change(quotes) + sign;
  });
}

function hasCallInLine(text: string, at: number): boolean {
  const call = /[^\r\n(|!]*[(|!]/y;
  call.lastIndex = at;
  return call.test(text);
}
