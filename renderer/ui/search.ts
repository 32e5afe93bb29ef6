/** How every search field of the page compares: without case and accents, each typed word somewhere. */
import { foldText } from "../../domain/text.ts";

type Values = readonly (string | null | undefined)[];

export const matchesSearch = (values: Values, query: string): boolean => searchFor(query)(values);

/** For long lists: what is typed is read once. */
export function searchFor(query: string): (values: Values) => boolean {
  const words = foldText(query).trim().split(/\s+/);
  return (values) => {
    const text = foldText(...values);
    return words.every((word) => text.includes(word));
  };
}
