/** The details of an activity entry, and how sentences use them. */

/** Stored by the service with each entry. */
export type Details = Record<string, unknown>;

/** Joins `lead` and `value`, or returns "" without a value. */
export const after = (lead: string, value: unknown, end = ""): string =>
  value ? `${lead}${value}${end}` : "";
