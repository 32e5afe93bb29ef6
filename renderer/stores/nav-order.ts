/** The order of the sidebar: which entries always show, and which stand under "More". */
import type { NavLayout } from "../../domain/api/settings.ts";
import { allPages, type SidebarEntry } from "./pages.ts";

/** That of everyone who hasn't arranged it. */
export const usualNavLayout = (): NavLayout => ({ main: keysOf("main"), more: keysOf("more") });

/** A stored layout with every key exactly once; null when nothing usable is stored. */
export function normalizeNavLayout(stored: unknown): NavLayout | null {
  if (typeof stored !== "object" || stored === null) return null;
  const { main, more } = stored as Partial<Record<keyof NavLayout, unknown>>;
  const usual = usualNavLayout();
  const left = new Set<unknown>([...usual.main, ...usual.more]);
  const take = (list: unknown) =>
    (Array.isArray(list) ? list : []).filter((key): key is string => left.delete(key));
  const layout = { main: take(main), more: take(more) };
  layout.more.push(...([...left] as string[]));
  return layout.main.length > 0 ? layout : null;
}

const keysOf = (place: SidebarEntry["place"]): string[] =>
  allPages().flatMap(({ sidebar }) => (sidebar?.place === place ? [sidebar.key] : []));
