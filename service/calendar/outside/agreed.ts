/** What both sides hold of an entry, and what becomes of it where they differ. */
import type { Entry } from "../../ground/providers/calendars.ts";

/** To be compared. */
export const agreedText = ({ title, start, end, isAllDay, place }: Entry): string =>
  JSON.stringify([title, start, end, isAllDay, place]);

export function readAgreed(text: string): Entry {
  const [title, start, end, isAllDay, place] = JSON.parse(text);
  return { title, start, end, isAllDay, place };
}

const TOGETHER = [["title"], ["start", "end", "isAllDay"], ["place"]] as const;

/** `agreed` is what both held before; `sent` may stand there, too, without anybody having changed it. */
export function merge(
  { agreed, sent }: Record<"agreed" | "sent", string | null>,
  ours: Entry,
  theirs: Entry,
  isOursLater: boolean,
): Entry {
  const former = [agreed, sent].filter((text) => text !== null).map(readAgreed);
  const merged = { ...theirs };
  for (const names of TOGETHER) {
    const isNew = (one: Entry) =>
      !former.some((base) => names.every((name) => one[name] === base[name]));
    if (isNew(theirs) && !(isNew(ours) && isOursLater)) continue;
    Object.assign(merged, Object.fromEntries(names.map((name) => [name, ours[name]])));
  }
  return merged;
}

/** A calendar may set lines and blanks in its own way. */
export function areSameNotes(there: string | null, ours: string | null): boolean {
  const plain = (text: string | null) => (text ?? "").replace(/\s+/g, " ").trim();
  return plain(there) === plain(ours);
}
