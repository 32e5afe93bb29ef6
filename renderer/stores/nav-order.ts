/** The layout of the sidebar: which entries always show, and which are under "More". */
import type { NavLayout } from "../../domain/api/settings.ts";
import { allPages, type SidebarEntry } from "./pages.ts";

/** The layout until the user changes it. */
export const defaultNavLayout = (): NavLayout => ({ main: keysOf("main"), more: keysOf("more") });

/** Returns a stored layout with every key exactly once, or null if it isn't usable. */
export function normalizeNavLayout(stored: unknown): NavLayout | null {
  if (typeof stored !== "object" || stored === null) return null;
  const { main, more } = stored as Partial<Record<keyof NavLayout, unknown>>;
  const defaults = defaultNavLayout();
  const remaining = new Set<unknown>([...defaults.main, ...defaults.more]);
  const take = (list: unknown) =>
    (Array.isArray(list) ? list : []).filter((key): key is string => remaining.delete(key));
  const layout = { main: take(main), more: take(more) };
  layout.more.push(...([...remaining] as string[]));
  return layout.main.length > 0 ? layout : null;
}

const keysOf = (place: SidebarEntry["place"]): string[] =>
  allPages().flatMap(({ sidebar }) => (sidebar?.place === place ? [sidebar.key] : []));
