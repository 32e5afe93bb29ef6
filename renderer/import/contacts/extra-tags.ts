import { MAX_EXTRA_TAGS } from "../../../domain/import/contacts.ts";

const MAX_TAG_LENGTH = 50;

/** Returns null if the typed text contains no tags. */
export function withTypedTags(tags: readonly string[], typed: string): string[] | null {
  const pieces = typed
    .split(/[,;]/)
    .map((piece) => piece.trim().slice(0, MAX_TAG_LENGTH))
    .filter(Boolean);
  if (pieces.length === 0) return null;
  const known = new Map(tags.map((tag) => [tag.toLowerCase(), tag]));
  for (const tag of pieces) {
    if (!known.has(tag.toLowerCase())) known.set(tag.toLowerCase(), tag);
  }
  return [...known.values()].slice(0, MAX_EXTRA_TAGS);
}
