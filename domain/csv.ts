/** Writes CSV files that spreadsheets can open safely, because no cell is run as a formula. */

/** An amount or a rate as a program writes it, such as "-1234.50". Texts that only look like one stay as they are. */
export interface Decimal {
  decimal: string;
}

export type CsvValue = string | number | Decimal | null | undefined;

/**
 * How a file writes fractions. Where people write "1,5", spreadsheets expect that in files, too, and semicolons between
 * the cells.
 */
export type Fractions = "point" | "comma";

const SEPARATORS = { point: ",", comma: ";" };

/** Starts with the UTF-8 byte order mark, so that Excel reads accents correctly. */
export function csvFile(
  columns: string[],
  rows: CsvValue[][],
  fractions: Fractions = "point",
): string {
  const lineOf = (row: CsvValue[]) =>
    row.map((value) => csvCell(value, fractions)).join(SEPARATORS[fractions]);
  return `\ufeff${[columns, ...rows].map(lineOf).join("\r\n")}`;
}

const FORMULA = /^[=+\-@\t\r]/;
const NEGATIVE_NUMBER = /^-\d+(\.\d+)?$/;

export function csvCell(value: CsvValue, fractions: Fractions = "point"): string {
  if (typeof value === "number" || (value && typeof value === "object")) {
    const number = typeof value === "number" ? String(value) : value.decimal;
    return fractions === "comma" ? number.replace(".", ",") : number;
  }
  // Spreadsheets ignore null characters, so a formula could hide behind one.
  const text = (value ?? "").replaceAll("\0", "");
  const isFormula = FORMULA.test(text) && !NEGATIVE_NUMBER.test(text);
  const inside = replaceInnerFormulas(text, (quotes) => `'${quotes}`, INNER_FORMULA[fractions]);
  const guarded = isFormula ? `'${inside}` : inside;
  const needsQuotes = /["\r\n]/.test(guarded) || guarded.includes(SEPARATORS[fractions]);
  return needsQuotes ? `"${guarded.replaceAll('"', '""')}"` : guarded;
}

/** Removes the quote that `csvCell` has added to texts that look like formulas, such as phone numbers. */
export function unguardCell(text: string): string {
  const plain = text.startsWith("'") && FORMULA.test(text.slice(1)) ? text.slice(1) : text;
  return replaceInnerFormulas(plain, (quotes) => quotes.replace(/^'/, ""));
}

const INNER_FORMULA = {
  point: /([;\t\r\n])('*"*)([=+\-@])(?= *[\p{L}\p{N}"'([{$.\\#_=+\-@])/gu,
  comma: /([,\t\r\n])('*"*)([=+\-@])(?= *[\p{L}\p{N}"'([{$.\\#_=+\-@])/gu,
};

/**
 * In another country, spreadsheets split cells at the other separator, and every line of a text. So a formula can also
 * begin in the middle of a text. Smileys and lists such as "- oak" are no formulas.
 */
function replaceInnerFormulas(
  text: string,
  change: (quotes: string) => string,
  innerFormula = INNER_FORMULA.point,
): string {
  return text.replace(innerFormula, (found, mark, quotes, sign, at) => {
    const isListed = /[\r\n]/.test(mark) && sign !== "=";
    return isListed && !hasCallInLine(text, at + 1) ? found : mark + change(quotes) + sign;
  });
}

function hasCallInLine(text: string, at: number): boolean {
  const call = /[^\r\n(|!]*[(|!]/y;
  call.lastIndex = at;
  return call.test(text);
}
