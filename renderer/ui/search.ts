/** The comparison of every search field: ignores case and accents, and each typed word must occur. */
import { foldText, splitWords } from "../../domain/text.ts";

type Values = readonly (string | null | undefined)[];

export const matchesSearch = (values: Values, query: string): boolean => searchFor(query)(values);

/**
 * Puts records first whose name contains the text. Searches also find people by their email addresses, which often
 * contain the name of their company: somebody who types "Northwind" means the company, not its employees.
 */
export function namedFirst<Found>(
  found: readonly Found[],
  nameOf: (record: Found) => string,
  query: string,
): Found[] {
  const hasText = searchFor(query);
  const { named = [], others = [] } = Object.groupBy(found, (record) =>
    hasText([nameOf(record)]) ? "named" : "others",
  );
  return [...named, ...others];
}

/** For long lists: parses the query once. */
export function searchFor(query: string): (values: Values) => boolean {
  const words = splitWords(query).map((word) => foldText(word));
  return (values) => {
    const text = foldText(...values);
    return words.every((word) => text.includes(word));
  };
}
