/** The public links of meeting types. */
import type { BookingSite, MeetingType } from "../../domain/api/calendar.ts";

/** Shows "you" until the user has a slug. */
export const bookingPath = (slug: string, type = "…"): string => `/book/${slug || "you"}/${type}`;

export const publicLink = (site: BookingSite, slug: string, type: MeetingType): string =>
  site.base_url + bookingPath(slug, type.slug);
