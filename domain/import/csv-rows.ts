/** Reads CSV files as spreadsheets write them, row by row. */

export interface CsvOptions {
  /** The default is found in the first line. */
  delimiter?: string;
  /** Reports a cell whose quote is never closed ("open"), or that has text after its closing quote ("loose"). */
  onFault?: (row: number, fault: "open" | "loose") => void;
}

/** Returns an empty line as a row with one empty cell. */
export function* eachCsvRow(text: string, options: CsvOptions = {}): Generator<string[]> {
  const { delimiter = sniffCsvDelimiter(text), onFault } = options;
  const mark = `\\u{${delimiter.codePointAt(0)?.toString(16)}}`;
  // Only quotes at the start of a cell count. The text after the closing quote belongs to the same cell.
  const cell = new RegExp(
    `(?:"([^"]*(?:""[^"]*)*)("|$))?([^${mark}\\r\\n]*)(${mark}|\\r\\n?|\\n|$)`,
    "uy",
  );
  let count = 1;
  let row: string[] = [];
  while (cell.lastIndex < text.length) {
    const [, quoted, closing, plain = "", end] = cell.exec(text) as RegExpExecArray;
    if (quoted === undefined) row.push(plain);
    else {
      if (!closing) onFault?.(count, "open");
      else if (plain.trim()) onFault?.(count, "loose");
      row.push(quoted.replaceAll('""', '"') + plain);
    }
    if (end === delimiter) continue;
    yield row;
    row = [];
    count++;
  }
  // The text ends with a delimiter, so the last cell is empty.
  if (row.length > 0) yield [...row, ""];
}

/** Returns the delimiter that the first line with text uses most, outside quotes. */
export function sniffCsvDelimiter(text: string): string {
  const [line = ""] = /^(?:[^"\r\n]+|"[^"]*(?:"|$))*/.exec(text.replace(/^[\r\n]+/, "")) ?? [];
  const outside = line.replace(/"[^"]*(?:"|$)/g, "");
  const count = (mark: string) => outside.split(mark).length - 1;
  const [commas, semicolons, tabs] = [count(","), count(";"), count("\t")];
  if (tabs > commas && tabs >= semicolons) return "\t";
  if (semicolons > commas) return ";";
  return commas === 0 && outside.includes("|") ? "|" : ",";
}
