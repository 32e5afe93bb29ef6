/** The comparison of every search field: ignores case and accents, and each typed word must occur. */
import { foldText, splitWords } from "../../domain/text.ts";

type Values = readonly (string | null | undefined)[];

export const matchesSearch = (values: Values, query: string): boolean => searchFor(query)(values);

/** For long lists: parses the query once. */
export function searchFor(query: string): (values: Values) => boolean {
  const words = splitWords(query).map((word) => foldText(word));
  return (values) => {
    const text = foldText(...values);
    return words.every((word) => text.includes(word));
  };
}
