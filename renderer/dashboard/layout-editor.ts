import { useState } from "react";
import { toast } from "sonner";
import type { StoredLayout } from "../../bridge/contract/settings.ts";
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { mergeChanges } from "../../domain/changes.ts";
import { apiClient } from "../api/client.ts";
import { preloadable } from "../api/preloadable.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { useLoad } from "../ui/use-load.ts";
import {
  type DashboardLayout,
  DEFAULT_DASHBOARD_LAYOUT,
  inReadingOrder,
  normalizeDashboardLayout,
} from "./layout.ts";

/** Returns the saved cards, without duplicates, invalid positions, and cards that this version doesn't know. */
export function layoutToShow(saved: unknown): DashboardLayout {
  const items = normalizeDashboardLayout(saved);
  const placeable = items.filter(({ x, y, w, h }) => [x, y, w, h].every(Number.isFinite));
  const byKey = Map.groupBy(placeable, ({ key }) => key).values();
  const shown = [...byKey].flatMap(([first]) => first ?? []);
  const isDefault = items === DEFAULT_DASHBOARD_LAYOUT;
  return shown.length > 0 || isDefault ? inReadingOrder(shown) : layoutToShow(null);
}

type SavedLayout = StoredLayout<DashboardLayoutItem[]>;

const { get, save, reset } = apiClient.dashboardLayout;

const loadLayout = (): Promise<SavedLayout> =>
  Promise.try(get).catch(() => ({ layout: null, unreadable: true }));

export const layoutRequest = preloadable(loadLayout);

export type LayoutEditor = ReturnType<typeof useLayoutEditor>;

export function useLayoutEditor() {
  const load = useLoad(layoutRequest.load, []);
  const [draft, setDraft] = useState<DashboardLayout | null>(null);
  const [busy, setBusy] = useState(false);
  const saved: SavedLayout = load.state === "loaded" ? load.value : { layout: null };
  const shown = layoutToShow(saved.layout);
  const setSaved = (latest: SavedLayout) => load.state === "loaded" && load.change(() => latest);

  /**
   * Begins to edit. If the layout couldn't be loaded, the default is shown, so load the layout first: otherwise "Done"
   * would replace the user's own layout with the changed default.
   */
  async function edit() {
    const latest = saved.unreadable ? await loadLayout() : saved;
    if (latest.unreadable) {
      toast.error("Could not load your dashboard");
      return;
    }
    setSaved(latest);
    setDraft(layoutToShow(latest.layout));
  }

  /** Saves a layout, or null for the default. After an error, the changes are kept, so that the user can try again. */
  async function submit(
    getLayout: typeof mergeWithSaved | null,
    messages: { done: string; failed: string },
  ) {
    setBusy(true);
    try {
      const layout = getLayout && (await getLayout());
      await (layout ? save(layout) : reset());
      setSaved({ layout });
      setDraft(null);
      toast(messages.done);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, messages.failed));
    }
    setBusy(false);
  }

  /** Keeps the changes that were made on another computer meanwhile. */
  async function mergeWithSaved(): Promise<DashboardLayoutItem[]> {
    const latest = await loadLayout();
    if (latest.unreadable) throw new Error("Could not load your dashboard");
    return mergeChanges([...(latest.layout ?? shown)], [...(draft ?? shown)], [...shown]).value;
  }

  return {
    /** While loading, the default layout is shown. */
    loading: load.state === "loading",
    layout: draft ?? shown,
    editing: draft !== null,
    busy,
    edit,
    change: setDraft,
    cancel: () => setDraft(null),
    save: () =>
      submit(mergeWithSaved, {
        done: "Dashboard saved.",
        failed: "Could not save your dashboard",
      }),
    reset: () =>
      submit(null, {
        done: "Back to the default dashboard.",
        failed: "Could not reset your dashboard",
      }),
    /** Loads the layout again if loading failed. */
    retry: () => saved.unreadable && load.reload(),
  };
}
