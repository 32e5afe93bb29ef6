/** Joins class names, and leaves out those that are false or empty. */
export const classes = (...names: (string | false | 0 | 0n | null | undefined)[]): string =>
  names.filter(Boolean).join(" ");
