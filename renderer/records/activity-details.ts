/** What sentences about a record's activity are made of. */

/** What the service noted with an entry. */
export type Details = Record<string, unknown>;

/** A lead and a value, or nothing without the value. */
export const after = (lead: string, value: unknown, end = ""): string =>
  value ? `${lead}${value}${end}` : "";
