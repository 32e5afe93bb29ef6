/** A choice of a custom field that was renamed. */
export interface RenamedChoice {
  from: string;
  to: string;
}

/**
 * Finds renamed choices by comparing the lists line by line. Returns none if lines were added, removed or moved,
 * because it is then unclear which line became which.
 */
export function findRenamedChoices(
  before: readonly string[],
  after: readonly string[],
): RenamedChoice[] {
  if (before.length !== after.length) return [];
  return before.flatMap((from, at) => {
    const to = after[at] as string;
    return after.includes(from) || before.includes(to) ? [] : [{ from, to }];
  });
}
