/** Counts how many SMS messages a text needs. A single unusual character halves the length of each. */

export interface SmsSegmentCount {
  segments: number;
  encoding: "gsm7" | "ucs2";
  /** The length of the text in units of its encoding. */
  units: number;
  perSegment: number;
}

/** The default alphabet of GSM 03.38. */
export const GSM7_BASIC_CHARS: ReadonlySet<string> = new Set(
  "@£$¥èéùìòÇ\nØø\rÅåΔ_ΦΓΛΩΠΨΣΘΞÆæßÉ !\"#¤%&'()*+,-./0123456789:;<=>?¡ABCDEFGHIJKLMNOPQRSTUVWXYZÄÖÑÜ§¿abcdefghijklmnopqrstuvwxyzäöñüà",
);
/** Each of these counts as two units. */
const GSM7_EXTENSION_CHARS: ReadonlySet<string> = new Set("\f^{}\\[~]|€");

const ENCODINGS = {
  gsm7: { whole: 160, part: 153 },
  ucs2: { whole: 70, part: 67 },
};

export function countSmsSegments(text: string): SmsSegmentCount {
  const characters = [...text];
  const isKnown = (character: string) =>
    GSM7_BASIC_CHARS.has(character) || GSM7_EXTENSION_CHARS.has(character);
  const encoding = characters.every(isKnown) ? "gsm7" : "ucs2";
  const sizes = characters.map((character) =>
    encoding === "ucs2" ? character.length : GSM7_EXTENSION_CHARS.has(character) ? 2 : 1,
  );
  const { whole, part } = ENCODINGS[encoding];
  const units = sizes.reduce((sum, size) => sum + size, 0);
  if (units <= whole) return { segments: 1, encoding, units, perSegment: whole };
  return { segments: countParts(sizes, part), encoding, units, perSegment: part };
}

/** A character is never split between two messages. */
function countParts(sizes: number[], room: number): number {
  let parts = 1;
  let taken = 0;
  for (const size of sizes) {
    if (taken + size > room) {
      parts++;
      taken = 0;
    }
    taken += size;
  }
  return parts;
}
