/** HTML of e-mails: as plain text, and packed for storing. */
import { zstdCompressSync, zstdDecompressSync } from "node:zlib";

const SIGNS: Record<string, string> = {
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

/** What a reader sees of it, for searches, previews and those who prefer plain text. */
export function htmlToText(html: string): string {
  return (
    html
      .replace(/<!--[\s\S]*?(-->|$)/g, "")
      .replace(/<(style|script|head|title)\b[\s\S]*?(<\/\1\s*>|$)/gi, "")
      .replace(/\s+/g, " ")
      // A tag ends before the next begins: looking further would take for ever in a text of nothing but "<".
      .replace(/<(br|\/p|\/div|\/li|\/tr|\/h\d)\b[^<>]*>/gi, "\n")
      .replace(/<[^<>]*>/g, "")
      .replace(/&(?:#(\d+)|#x([\da-f]+)|([a-z]+));/gi, (whole, decimal, hex, name) => {
        if (name) return SIGNS[String(name).toLowerCase()] ?? whole;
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

const LONGEST = 32 * 1024 * 1024;

export function unpackHtml(packed: Uint8Array): string {
  return zstdDecompressSync(packed, { maxOutputLength: LONGEST }).toString();
}
