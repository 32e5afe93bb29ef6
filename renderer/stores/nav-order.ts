/** The order of the sidebar: which entries always show, and which stand under "More". */
import type { NavLayout } from "../../domain/api/settings.ts";

export const NAV_KEYS = [
  "home",
  "contacts",
  "companies",
  "deals",
  "calendar",
  "bookings",
  "texts",
  "email",
  "phone",
  "campaigns",
  "workflows",
  "billing",
  "documents",
  "time",
] as const;

export type NavKey = (typeof NAV_KEYS)[number];

export interface OrderedNav extends NavLayout {
  main: NavKey[];
  more: NavKey[];
}

export const DEFAULT_NAV_LAYOUT: OrderedNav = {
  main: [
    "home",
    "contacts",
    "calendar",
    "bookings",
    "texts",
    "email",
    "phone",
    "billing",
    "documents",
  ],
  more: ["deals", "companies", "campaigns", "workflows", "time"],
};

/** A stored layout with every key exactly once; null when nothing usable is stored. */
export function normalizeNavLayout(stored: unknown): OrderedNav | null {
  if (typeof stored !== "object" || stored === null) return null;
  const left = new Set<unknown>(NAV_KEYS);
  const take = (list: unknown) =>
    (Array.isArray(list) ? list : []).filter((key): key is NavKey => left.delete(key));
  const { main, more } = stored as Partial<Record<keyof NavLayout, unknown>>;
  const layout = { main: take(main), more: take(more) };
  layout.more.push(...([...left] as NavKey[]));
  return layout.main.length > 0 ? layout : null;
}
