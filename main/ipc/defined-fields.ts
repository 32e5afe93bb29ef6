/**
 * The fields that the page gave, or of them those with the names listed. Null is given, and clears a field; an absent
 * one leaves it as it is.
 */
export function given<T extends object, Name extends keyof T = keyof T>(
  fields: T,
  names?: readonly Name[],
): Partial<Pick<T, Name>> {
  const isWanted = ([name, value]: [string, unknown]) =>
    value !== undefined && (!names || names.includes(name as Name));
  return Object.fromEntries(Object.entries(fields).filter(isWanted)) as Partial<Pick<T, Name>>;
}
