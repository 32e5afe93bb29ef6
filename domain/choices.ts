/** A choice of a custom field that got another word. */
export interface RenamedChoice {
  from: string;
  to: string;
}

/** Finds the lines that were written anew. Where others were added, taken away or moved, nobody can tell which became which. */
export function renamedChoices(
  before: readonly string[],
  after: readonly string[],
): RenamedChoice[] {
  if (before.length !== after.length) return [];
  return before.flatMap((from, at) => {
    const to = after[at] as string;
    return after.includes(from) || before.includes(to) ? [] : [{ from, to }];
  });
}
