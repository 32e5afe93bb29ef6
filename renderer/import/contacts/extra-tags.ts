/** The tags that everyone in a file gets, as they are typed. */
import { MOST_EXTRA_TAGS } from "../../../domain/import/contacts.ts";

const LONGEST_TAG = 50;

/** With the tags of the typed text; null when it holds none. */
export function withTypedTags(tags: readonly string[], typed: string): string[] | null {
  const pieces = typed
    .split(/[,;]/)
    .map((piece) => piece.trim().slice(0, LONGEST_TAG))
    .filter(Boolean);
  if (pieces.length === 0) return null;
  const known = new Map(tags.map((tag) => [tag.toLowerCase(), tag]));
  for (const tag of pieces) {
    if (!known.has(tag.toLowerCase())) known.set(tag.toLowerCase(), tag);
  }
  return [...known.values()].slice(0, MOST_EXTRA_TAGS);
}
