import { MINUTE_MS } from "../../domain/durations.ts";
import { foldText } from "../../domain/text.ts";
import { freeSlug, slugOf } from "../core/settings/slugs.ts";
import type { Tx } from "../core/store/account.ts";
import type { ImportedBooking } from "./import-rows.ts";
import { createMeetingType, meetingTypes } from "./meeting-types.ts";

/** Finds meeting types by name, and creates missing ones. */
export function typeFinder(tx: Tx, timezone: string) {
  const typeIds = new Map(meetingTypes(tx).map(({ id, name }) => [foldText(name), id]));
  const slugs = new Set(meetingTypes(tx).map(({ slug }) => slug));
  const list = new Map<string, { name: string; duration_min: number; bookings: number }>();
  let create = 0;
  return {
    idOf({ type, start, end }: ImportedBooking): string {
      const key = foldText(type);
      const duration_min = Math.min(480, Math.max(5, Math.round((end - start) / MINUTE_MS)));
      const found = list.get(key) ?? { name: type, duration_min, bookings: 0 };
      found.bookings++;
      list.set(key, found);
      const existing = typeIds.get(key);
      if (existing) return existing;
      create++;
      const slug = freeSlug(slugOf(type) ? type : "meeting", (slug) => slugs.has(slug));
      slugs.add(slug);
      const { id } = createMeetingType(tx, {
        name: type.slice(0, 200),
        slug,
        duration_min,
        availability: { days: [1, 2, 3, 4, 5], start: "09:00", end: "17:00", timezone },
        is_active: false,
        imported_from: "Calendly",
      });
      typeIds.set(key, id);
      return id;
    },
    summary: () => ({ create, existing: list.size - create, list: [...list.values()] }),
  };
}
