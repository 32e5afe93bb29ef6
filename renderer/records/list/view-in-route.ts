/**
 * The filter of a list page, and the saved view in the page's address:
 *
 *   const list = useViewInRoute({ entity: "contacts", read, fromRoute, textOf });
 *   list.filter, list.setFilter(…), list.pick(viewId), list.leaveView(filter, { tag })
 *
 * When the user comes back by "Back", the page has its former filter.
 */
import { useEffect, useRef } from "react";
import { useLocation, useSearchParams } from "react-router";
import { toast } from "sonner";
import { apiClient } from "../../api/client.ts";
import type { RecordFilter } from "../filter/model.ts";
import { useKeptState } from "./kept-state.ts";
import { parseViewFilter, useSavedViews, type ViewFilter } from "./saved-views.ts";

interface ViewInRouteOptions<F> {
  /** Plural, as in the route. */
  entity: string;
  /** Turns a view's filter into the page's. For an empty one it must return a filter that matches everything. */
  read: (view: ViewFilter) => F;
  /** The parts of the filter that are in the address, besides the view. */
  fromRoute?: (query: URLSearchParams) => Partial<F>;
  /**
   * The JSON in which views store the filter. Keep the order of its members, because views are compared by this text.
   */
  textOf: (filter: F) => string;
}

interface Filtering<F> {
  filter: F;
  /** The id of the view that the filter comes from. */
  applied: string | null;
  /** The filter's text when it was taken from the view. */
  taken?: string;
}

const NO_FILTER: ViewFilter = { query: "" };
/** Navigation options for a list page that changes its own address. */
export const OWN_CHANGE = { replace: true, state: { own: true } };
const NOTHING = () => ({});

export function useViewInRoute<F extends RecordFilter>(options: ViewInRouteOptions<F>) {
  const { entity, read, textOf, fromRoute = NOTHING } = options;
  const [query, setQuery] = useSearchParams();
  const location = useLocation();
  const { views, reload } = useSavedViews(entity);
  const [{ filter, applied, taken }, set] = useKeptState<Filtering<F>>("filter", () => ({
    filter: { ...read(NO_FILTER), ...fromRoute(query) },
    applied: null,
  }));
  const activeId = query.get("view");
  const go = (next: Record<string, string>) => setQuery(next, OWN_CHANGE);

  /** "Back" to an address that this page has already shown keeps the filter. */
  const shownKeys = useRef(new Set([location.key]));
  useEffect(() => {
    const isOutside = !shownKeys.current.has(location.key) && location.state?.own !== true;
    shownKeys.current.add(location.key);
    if (activeId) {
      const view = views.find(({ id }) => id === activeId);
      if (!view) return;
      const viewFilter = read(parseViewFilter(view));
      const text = textOf(viewFilter);
      // The view may have changed, for example because its tag was renamed. Changes by the user stay.
      const isOutdated = text !== taken && textOf(filter) === taken;
      if (activeId !== applied || isOutdated)
        set({ filter: viewFilter, applied: activeId, taken: text });
    } else if (applied) {
      set({ filter: { ...read(NO_FILTER), ...fromRoute(query) }, applied: null });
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
      // A second click on a view restores its filter.
      if (view) set((old) => ({ ...old, applied: null }));
      go(view ? { view } : {});
    },
    /** Leaves the view, and applies this filter. `routeQuery` is its form in the address. */
    leaveView(next: F, routeQuery: Record<string, string> = {}) {
      set({ filter: next, applied: null });
      go(routeQuery);
    },
    /** True if the filter differs from that of the active view. */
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
