/**
 * The filter of a list page together with the saved view that the route names:
 *
 *   const list = useViewInRoute({ entity: "contacts", blank, fromRoute, textOf });
 *   list.filter, list.setFilter(…), list.pick(viewId), list.leave({ tag }, filter)
 *
 * A page that is left and returned to by Back has the filter that it was left with.
 */
import { useEffect, useRef } from "react";
import { useLocation, useSearchParams } from "react-router";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import type { RecordFilter } from "../filter/model.ts";
import { useKeptState } from "./kept-state.ts";
import { parseViewFilter, useSavedViews, type ViewFilter } from "./saved-views.ts";

interface ViewInRouteOptions<F> {
  /** The list in the plural, as in its route. */
  entity: string;
  /** What the filter takes of a view's; of an empty one, nothing is filtered. */
  read: (view: ViewFilter) => F;
  /** What the route itself says of the filter, besides the view. */
  fromRoute?: (query: URLSearchParams) => Partial<F>;
  /** The text by which a view keeps the filter. Its order is fixed, since views are compared by it. */
  textOf: (filter: F) => string;
}

interface Filtering<F> {
  filter: F;
  /** The view that the filter was taken from. */
  applied: string | null;
  /** The text of the filter as that view held it. */
  taken?: string;
}

const BLANK: ViewFilter = { query: "" };
/** For the changes of the route that a list page makes itself. */
export const OWN_CHANGE = { replace: true, state: { own: true } };
const NOTHING = () => ({});

export function useViewInRoute<F extends RecordFilter>(options: ViewInRouteOptions<F>) {
  const { entity, read, textOf, fromRoute = NOTHING } = options;
  const [query, setQuery] = useSearchParams();
  const location = useLocation();
  const { views, reload } = useSavedViews(entity);
  const [{ filter, applied, taken }, set] = useKeptState<Filtering<F>>("filter", () => ({
    filter: { ...read(BLANK), ...fromRoute(query) },
    applied: null,
  }));
  const activeId = query.get("view");
  const go = (next: Record<string, string>) => setQuery(next, OWN_CHANGE);

  /** Back to where the page has been since it was opened changes no filter. */
  const shownKeys = useRef(new Set([location.key]));
  useEffect(() => {
    const isOutside = !shownKeys.current.has(location.key) && location.state?.own !== true;
    shownKeys.current.add(location.key);
    if (activeId) {
      const view = views.find(({ id }) => id === activeId);
      if (!view) return;
      const held = read(parseViewFilter(view));
      const text = textOf(held);
      // A tag that the view asks for may have been renamed since. What the user has changed in the filter stays.
      const isOutdated = text !== taken && textOf(filter) === taken;
      if (activeId !== applied || isOutdated) set({ filter: held, applied: activeId, taken: text });
    } else if (applied) {
      set({ filter: { ...read(BLANK), ...fromRoute(query) }, applied: null });
    } else if (isOutside) {
      set((old) => ({ ...old, filter: { ...old.filter, ...fromRoute(query) } }));
    }
  }, [location.key, activeId, views]);

  const active = views.find(({ id }) => id === activeId);
  return {
    views,
    activeId,
    filter,
    setFilter: (next: F) => set((old) => ({ ...old, filter: next })),
    pick(view: string | null) {
      // Pressed again, a view shows again what it keeps.
      if (view) set((old) => ({ ...old, applied: null }));
      go(view ? { view } : {});
    },
    /** Goes on without a view, with this filter, which the route tells in its own way. */
    leave(next: F, routeQuery: Record<string, string> = {}) {
      set({ filter: next, applied: null });
      go(routeQuery);
    },
    /** Whether the filter differs from what the active view keeps. */
    isChanged: !active || textOf(read(parseViewFilter(active))) !== textOf(filter),
    async save(name: string) {
      const view = await apiClient.savedViews.create({
        entity,
        name,
        filter_json: textOf(filter),
      });
      reload();
      toast(`Saved view "${name}".`);
      set((old) => ({ ...old, applied: view.id, taken: textOf(filter) }));
      go({ view: view.id });
    },
    reload,
  };
}
