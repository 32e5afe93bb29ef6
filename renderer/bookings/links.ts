/** Where the public page of a meeting type is. */
import type { BookingSite, MeetingType } from "../../domain/api/calendar.ts";

/** Until the user has chosen a part of their own, it is shown as "you". */
export const pathOf = (slug: string, type = "…"): string => `/book/${slug || "you"}/${type}`;

export const publicLink = (site: BookingSite, slug: string, type: MeetingType): string =>
  site.base_url + pathOf(slug, type.slug);
