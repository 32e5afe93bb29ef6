/** The class names that hold, in one text. */
export const classes = (...names: (string | false | 0 | 0n | null | undefined)[]): string =>
  names.filter(Boolean).join(" ");
