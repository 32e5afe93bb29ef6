/** How every search field of the page compares: without case and accents, each typed word somewhere. */
import { foldText } from "../../domain/text.ts";

const normalizeSearch = (text: string): string => foldText(text).trim();

export function matchesSearch(values: readonly (string | null | undefined)[], query: string) {
  const text = foldText(...values);
  return normalizeSearch(query)
    .split(/\s+/)
    .every((word) => text.includes(word));
}
