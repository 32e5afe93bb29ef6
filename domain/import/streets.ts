/**
 * Tells people of one name apart if neither a number nor an email address is known: whoever lives in another street is
 * somebody else.
 */
import { foldWords } from "../text.ts";

export interface StreetIndex<Item> {
  /**
   * Returns who lives in the street. If nobody does, returns somebody whose street isn't known, and remembers that they
   * live there. Without a street, returns anybody.
   */
  find(street: string): Item | undefined;
  /** Returns the item. */
  add(street: string, item: Item): Item;
}

/** Expects streets from `streetKey`, or an empty text. */
export function streetIndex<Item>(): StreetIndex<Item> {
  const items = new Map<string, Item>();
  return {
    find(street) {
      if (!street) return items.values().next().value;
      const found = items.get(street) ?? items.get("");
      if (found !== undefined && !items.has(street)) {
        items.delete("");
        items.set(street, found);
      }
      return found;
    },
    add(street, item) {
      if (!items.has(street)) items.set(street, item);
      return item;
    },
  };
}

/** Returns the same text for "12 Main Street" and "12 Main St, Suite 4". */
export function streetKey(street: string | null | undefined): string {
  const parts = (street ?? "").split(",");
  const withNumber = parts.slice(0, parts.findIndex((part) => /\d/.test(part)) + 1);
  return foldStreet(withNumber.join(" ") || street);
}

/** Returns the same text for "12 Main Street" and "12 Main St." */
export const foldStreet = (street: string | null | undefined): string =>
  foldWords(street).replace(/str(?:asse|eet)?(?= |$)/g, "st");
