/** Initials and colour of avatars without a photo. */

/** White text has a contrast of 4.5:1 or more on each. */
export const AVATAR_COLOURS = [
  "#B4532A",
  "#96640B",
  "#5C7420",
  "#3B7A4B",
  "#0F766E",
  "#2A6AA8",
  "#4D58B5",
  "#85479B",
  "#B23A62",
  "#5D6876",
] as const;

/** Colours are stored with contacts, so the result for a name must never change. */
export function avatarColorFor(seed: string): string {
  let hash = 0x811c9dc5;
  for (const letter of seed) {
    hash = Math.imul(hash ^ (letter.codePointAt(0) ?? 0), 0x01000193);
  }
  return AVATAR_COLOURS[(hash >>> 0) % AVATAR_COLOURS.length] as string;
}

/** Uses the first and the last word, so that "Anna Lee" gives the same as "Anna" and "Lee". */
export function nameInitials(first: string, last?: string | null): string {
  const words = `${first} ${last ?? ""}`.split(/\s+/).filter(Boolean);
  return [words.shift(), words.pop()].map((word) => word && firstLetter(word)).join("");
}

let letters: Intl.Segmenter | undefined;

function firstLetter(word: string): string {
  const start = word.replace(/^[^\p{L}\p{N}]+/u, "") || word;
  // Most names do without `Intl.Segmenter`, which loads slowly.
  if (/^[ -~]([ -~]|$)/.test(start)) return start.charAt(0).toUpperCase();
  letters ??= new Intl.Segmenter(undefined, { granularity: "grapheme" });
  return letters.segment(start)[Symbol.iterator]().next().value?.segment.toUpperCase() ?? "";
}
