/** Leaves out undefined fields, because these don't change. Null stays, because it clears a field. */
export function definedFields<T extends object, Name extends keyof T = keyof T>(
  fields: T,
  names?: readonly Name[],
): Partial<Pick<T, Name>> {
  const isWanted = ([name, value]: [string, unknown]) =>
    value !== undefined && (!names || names.includes(name as Name));
  return Object.fromEntries(Object.entries(fields).filter(isWanted)) as Partial<Pick<T, Name>>;
}
