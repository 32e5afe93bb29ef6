/** Delimited text that spreadsheets open as it was meant, without running anything in it. */

export type CsvValue = string | number | null | undefined;

/** UTF-8 with its mark, lines ended by CR LF but for the last. */
export function csvFile(columns: string[], rows: CsvValue[][]): string {
  return `\ufeff${[columns, ...rows].map((row) => row.map(csvCell).join(",")).join("\r\n")}`;
}

const FORMULA = /^[=+\-@\t\r]/;
const NEGATIVE_NUMBER = /^-\d+(\.\d+)?$/;

export function csvCell(value: CsvValue): string {
  // A spreadsheet reads on behind such bytes, and finds a formula.
  const text = String(value ?? "").replaceAll("\0", "");
  const isFormula = FORMULA.test(text) && !NEGATIVE_NUMBER.test(text);
  const inside = atFormulasWithin(text, (quotes) => `'${quotes}`);
  const guarded = isFormula ? `'${inside}` : inside;
  return /[",\r\n]/.test(guarded) ? `"${guarded.replaceAll('"', '""')}"` : guarded;
}

/** Takes back what `csvCell` put before a text that looked like a formula, such as a phone number. */
export function unguardCell(text: string): string {
  const plain = text.startsWith("'") && FORMULA.test(text.slice(1)) ? text.slice(1) : text;
  return atFormulasWithin(plain, (quotes) => quotes.replace(/^'/, ""));
}

const WITHIN = /([;\t\r\n])('*"*)([=+\-@])(?= *[\p{L}\p{N}"'([{$.\\#_=+\-@])/gu;

/**
 * Much of Europe has semicolons between the cells. A spreadsheet there begins a cell behind each one, and at every line
 * of a text. A smile is no formula, and a list's "- oak" runs nothing.
 */
function atFormulasWithin(text: string, change: (quotes: string) => string): string {
  return text.replace(WITHIN, (found, mark, quotes, sign, at) => {
    const isListed = /[\r\n]/.test(mark) && sign !== "=";
    return isListed && !callsInLine(text, at + 1) ? found : mark + change(quotes) + sign;
  });
}

function callsInLine(text: string, at: number): boolean {
  const call = /[^\r\n(|!]*[(|!]/y;
  call.lastIndex = at;
  return call.test(text);
}
