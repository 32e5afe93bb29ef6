/** Compares an entry here with its event in an outside calendar, and merges them. */
import type { Entry } from "../../core/providers/calendars.ts";

/** A text by which entries are compared. */
export const agreedText = ({ title, start, end, isAllDay, place }: Entry): string =>
  JSON.stringify([title, start, end, isAllDay, place]);

export function readAgreed(text: string): Entry {
  const [title, start, end, isAllDay, place] = JSON.parse(text);
  return { title, start, end, isAllDay, place };
}

const FIELD_GROUPS = [["title"], ["start", "end", "isAllDay"], ["place"]] as const;

/**
 * `agreed` is the last version that both sides had. `sent` is a later one that may have arrived. So neither counts as a change
 * that somebody has made in the outside calendar.
 */
export function merge(
  { agreed, sent }: Record<"agreed" | "sent", string | null>,
  ours: Entry,
  theirs: Entry,
  isOursLater: boolean,
): Entry {
  const former = [agreed, sent].filter((text) => text !== null).map(readAgreed);
  const merged = { ...theirs };
  for (const names of FIELD_GROUPS) {
    const isNew = (entry: Entry) =>
      !former.some((base) => names.every((name) => entry[name] === base[name]));
    if (isNew(theirs) && !(isNew(ours) && isOursLater)) continue;
    Object.assign(merged, Object.fromEntries(names.map((name) => [name, ours[name]])));
  }
  return merged;
}

/** Calendars may change line breaks and spaces. */
export function areSameNotes(theirs: string | null, ours: string | null): boolean {
  const plain = (text: string | null) => (text ?? "").replace(/\s+/g, " ").trim();
  return plain(theirs) === plain(ours);
}
