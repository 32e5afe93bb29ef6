/** What both sides hold of an entry, as one text to compare. */
import type { Entry } from "../../ground/providers/calendars.ts";

export const agreedText = ({ title, start, end, isAllDay, place }: Entry): string =>
  JSON.stringify([title, start, end, isAllDay, place]);
