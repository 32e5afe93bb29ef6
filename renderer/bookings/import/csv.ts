/** Reads the CSV files of scheduling programs, in whatever encoding and with whatever separator they come. */

export async function readCsvRows(file: File): Promise<string[][]> {
  const text = decodeCsvBytes(new Uint8Array(await file.arrayBuffer()));
  return csvRows(text).filter((row) => row.some((field) => field.trim()));
}

export function decodeCsvBytes(bytes: Uint8Array): string {
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder("windows-1252").decode(bytes);
  }
}

/** By how often each stands in the first line, outside quotes. */
export function detectCsvDelimiter(text: string): string {
  const line = /^(?:"[^"]*"|[^"\r\n])*/.exec(text)?.[0].replace(/"[^"]*"/g, "") ?? "";
  const count = (mark: string) => line.split(mark).length - 1;
  const [commas, semicolons, tabs] = [count(","), count(";"), count("\t")];
  if (tabs > commas && tabs >= semicolons) return "\t";
  return semicolons > commas ? ";" : ",";
}

export function csvRows(text: string): string[][] {
  const delimiter = detectCsvDelimiter(text);
  const rows: string[][] = [];
  let row: string[] = [];
  let field = "";
  let isQuoted = false;
  let hasStarted = false;
  const endField = () => {
    row.push(field);
    field = "";
    hasStarted = false;
  };
  const endRow = () => {
    endField();
    rows.push(row);
    row = [];
  };
  for (let at = 0; at < text.length; at++) {
    const mark = text[at];
    const next = text[at + 1];
    if (isQuoted && mark !== '"') field += mark;
    else if (isQuoted && next === '"') {
      field += mark;
      at++;
    } else if (isQuoted) isQuoted = false;
    else if (mark === '"' && !hasStarted) {
      isQuoted = true;
      hasStarted = true;
    } else if (mark === delimiter) endField();
    else if (mark === "\r" || mark === "\n") {
      endRow();
      if (mark === "\r" && next === "\n") at++;
    } else {
      field += mark;
      hasStarted = true;
    }
  }
  if (field || row.length > 0) endRow();
  return rows;
}

/** One record a row, by the names of the columns. */
export function csvRowsToRecords([header = [], ...rows]: string[][]): Record<string, string>[] {
  const names = header.map((name, column) => name.trim() || `Column ${column + 1}`);
  return rows.map((row) =>
    Object.fromEntries(names.map((name, column) => [name, row[column]?.trim() ?? ""])),
  );
}
