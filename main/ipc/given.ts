/** The fields that the page gave. Null is given, and clears a field; an absent one leaves it as it is. */
export function given<T extends object>(fields: T): Partial<T> {
  const entries = Object.entries(fields).filter(([, value]) => value !== undefined);
  return Object.fromEntries(entries) as Partial<T>;
}
