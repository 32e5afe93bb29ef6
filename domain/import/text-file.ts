/** UTF-8, or UTF-16 by its mark, or else what older spreadsheets on Windows write. */
export function decodeTextFile(bytes: Uint8Array): string {
  const text = decode(bytes);
  if (text.includes("\0")) {
    throw new Error("This file is not text. Save it as CSV (UTF-8).");
  }
  // Excel's own note on what separates the cells. It shows no less in the next line.
  return text.replace(/^\s*"?sep=.?"?\s*\n/i, "");
}

function decode(bytes: Uint8Array): string {
  const [first, second] = bytes;
  if (first === 0xff && second === 0xfe) return new TextDecoder("utf-16le").decode(bytes);
  if (first === 0xfe && second === 0xff) return new TextDecoder("utf-16be").decode(bytes);
  try {
    return new TextDecoder("utf-8", { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder("windows-1252").decode(bytes);
  }
}
