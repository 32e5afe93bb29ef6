/** Converts the HTML of emails to plain text, and compresses it for storing. */
import { zstdCompressSync, zstdDecompressSync } from "node:zlib";

const ENTITIES: Record<string, string> = {
  amp: "&",
  lt: "<",
  gt: ">",
  quot: '"',
  apos: "'",
  nbsp: " ",
  ndash: "–",
  mdash: "—",
  hellip: "…",
  rsquo: "’",
  lsquo: "‘",
  rdquo: "”",
  ldquo: "“",
  bull: "•",
  middot: "·",
  copy: "©",
  euro: "€",
};

/** Returns the text for searches, previews and plain-text emails. */
export function htmlToText(html: string): string {
  return (
    html
      .replace(/<!--[\s\S]*?(-->|$)/g, "")
      .replace(/<(style|script|head|title)\b[\s\S]*?(<\/\1\s*>|$)/gi, "")
      .replace(/\s+/g, " ")
      // Stops at the next tag. Searching further would take extremely long in a text of nothing but "<".
      .replace(/<(br|\/p|\/div|\/li|\/tr|\/h\d)\b[^<>]*>/gi, "\n")
      .replace(/<[^<>]*>/g, "")
      .replace(/&(?:#(\d+)|#x([\da-f]+)|([a-z]+));/gi, (whole, decimal, hex, name) => {
        if (name) return ENTITIES[String(name).toLowerCase()] ?? whole;
        const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
        return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : "";
      })
      .split("\n")
      .map((line) => line.trim())
      .join("\n")
      .replace(/\n{3,}/g, "\n\n")
      .trim()
  );
}

export function packHtml(html: string): Uint8Array {
  return zstdCompressSync(html);
}

const MAX_HTML_BYTES = 32 * 1024 * 1024;

export function unpackHtml(packed: Uint8Array): string {
  return zstdDecompressSync(packed, { maxOutputLength: MAX_HTML_BYTES }).toString();
}
