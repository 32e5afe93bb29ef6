/** The comparison of every search field: ignores case and accents, and each typed word must occur. */
import { foldText, splitWords } from "../../domain/text.ts";

type Values = readonly (string | null | undefined)[];

export const matchesSearch = (values: Values, query: string): boolean => searchFor(query)(values);

/**
 * Puts records first whose name is the text, such as "QT-0002", then those whose name contains it. Searches also find
 * people by their email addresses, which often contain the name of their company: somebody who types "Northwind" means
 * the company, not its employees.
 */
export function namedFirst<Found>(
  found: readonly Found[],
  nameOf: (record: Found) => string,
  query: string,
): Found[] {
  const hasText = searchFor(query);
  const whole = foldText(query.trim());
  const {
    exact = [],
    named = [],
    others = [],
  } = Object.groupBy(found, (record) => {
    const name = nameOf(record);
    if (foldText(name) === whole) return "exact";
    return hasText([name]) ? "named" : "others";
  });
  return [...exact, ...named, ...others];
}

/** For long lists: parses the query once. */
export function searchFor(query: string): (values: Values) => boolean {
  const words = splitWords(query).map((word) => foldText(word));
  return (values) => {
    const text = foldText(...values);
    return words.every((word) => text.includes(word));
  };
}
