/** Splits delimited text into rows of cells, quotes and line breaks inside them included. */
export const parseCsv = (text: string, delimiter = ","): string[][] => [
  ...eachCsvRow(text, delimiter),
];

export function* eachCsvRow(text: string, delimiter: string): Generator<string[]> {
  // A quoted part only begins a cell; whatever follows it belongs to the same cell.
  const cell = new RegExp(
    `(?:"([^"]*(?:""[^"]*)*)(?:"|$))?([^${delimiter}\\r\\n]*)(${delimiter}|\\r\\n?|\\n|$)`,
    "y",
  );
  let row: string[] = [];
  while (cell.lastIndex < text.length) {
    const [, quoted = "", plain = "", end] = cell.exec(text) as RegExpExecArray;
    row.push(quoted.replaceAll('""', '"') + plain);
    if (end === delimiter) continue;
    yield row;
    row = [];
  }
  // The text ended with a delimiter.
  if (row.length > 0) yield [...row, ""];
}

/** The mark that the first line uses most. */
export function sniffCsvDelimiter(text: string): "," | ";" | "\t" {
  const [line = ""] = /^(?:[^"\r\n]+|"[^"]*(?:"|$))*/.exec(text) ?? [];
  const outside = line.replace(/"[^"]*(?:"|$)/g, "");
  const [commas = 0, semicolons = 0, tabs = 0] = [",", ";", "\t"].map(
    (mark) => outside.split(mark).length,
  );
  if (tabs > commas && tabs >= semicolons) return "\t";
  return semicolons > commas ? ";" : ",";
}
