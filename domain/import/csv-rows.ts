/** Delimited text as spreadsheets write it, row by row. */

export interface CsvOptions {
  /** Found in the first line when left out. */
  delimiter?: string;
  /** What is wrong with a cell of a row: its quote is never closed, or there is text behind the closing one. */
  onFault?: (row: number, fault: "open" | "loose") => void;
}

/** An empty line is a row with one empty cell. */
export function* eachCsvRow(text: string, options: CsvOptions = {}): Generator<string[]> {
  const { delimiter = sniffCsvDelimiter(text), onFault } = options;
  const mark = `\\u{${delimiter.codePointAt(0)?.toString(16)}}`;
  // A quoted part only begins a cell; whatever follows it belongs to the same cell.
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
  // The text ended with a delimiter.
  if (row.length > 0) yield [...row, ""];
}

/** The mark that the first line with text uses most, outside quotes. */
export function sniffCsvDelimiter(text: string): string {
  const [line = ""] = /^(?:[^"\r\n]+|"[^"]*(?:"|$))*/.exec(text.replace(/^[\r\n]+/, "")) ?? [];
  const outside = line.replace(/"[^"]*(?:"|$)/g, "");
  const count = (mark: string) => outside.split(mark).length - 1;
  const [commas, semicolons, tabs] = [count(","), count(";"), count("\t")];
  if (tabs > commas && tabs >= semicolons) return "\t";
  if (semicolons > commas) return ";";
  return commas === 0 && outside.includes("|") ? "|" : ",";
}
