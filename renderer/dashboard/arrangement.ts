/** The home screen's arrangement as the account keeps it, and the changes to it that are being tried out. */
import { useState } from "react";
import { toast } from "sonner";
import type { StoredLayout } from "../../bridge/contract/settings.ts";
import type { DashboardLayoutItem } from "../../domain/api/settings.ts";
import { joined } from "../../domain/changes.ts";
import { apiClient } from "../api/client.ts";
import { readEarly } from "../api/early.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { useLoad } from "../ui/use-load.ts";
import {
  type DashboardLayout,
  DEFAULT_DASHBOARD_LAYOUT,
  inReadingOrder,
  normalizeDashboardLayout,
} from "./layout.ts";

/** The cards of a saved arrangement that this version knows, each once and with a place that can be read. */
export function shownLayout(saved: unknown): DashboardLayout {
  const items = normalizeDashboardLayout(saved);
  const placeable = items.filter(({ x, y, w, h }) => [x, y, w, h].every(Number.isFinite));
  const once = Map.groupBy(placeable, ({ key }) => key).values();
  const shown = [...once].flatMap(([first]) => first ?? []);
  const isDefault = items === DEFAULT_DASHBOARD_LAYOUT;
  return shown.length > 0 || isDefault ? inReadingOrder(shown) : shownLayout(null);
}

type Stored = StoredLayout<DashboardLayoutItem[]>;

const { get, save, reset } = apiClient.dashboardLayout;

const read = (): Promise<Stored> =>
  Promise.try(get).catch(() => ({ layout: null, unreadable: true }));

export const storedArrangement = readEarly(read);

export type Arrangement = ReturnType<typeof useArrangement>;

export function useArrangement() {
  const load = useLoad(storedArrangement.next, []);
  const [draft, setDraft] = useState<DashboardLayout | null>(null);
  const [busy, setBusy] = useState(false);
  const stored: Stored = load.state === "loaded" ? load.value : { layout: null };
  const shown = shownLayout(stored.layout);
  const keep = (now: Stored) => load.state === "loaded" && load.change(() => now);

  /** Changes to the default, which shows when the account's own can't be read, must never replace that one. */
  async function edit() {
    const now = stored.unreadable ? await read() : stored;
    if (now.unreadable) {
      toast.error("Could not load your dashboard");
      return;
    }
    keep(now);
    setDraft(shownLayout(now.layout));
  }

  /** The changes stay to be tried again when storing fails. */
  async function store(
    change: typeof joinedWithOthers | null,
    words: { done: string; failed: string },
  ) {
    setBusy(true);
    try {
      const layout = change && (await change());
      await (layout ? save(layout) : reset());
      keep({ layout });
      setDraft(null);
      toast(words.done);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, words.failed));
    }
    setBusy(false);
  }

  /** What another computer has changed meanwhile stays. */
  async function joinedWithOthers(): Promise<DashboardLayoutItem[]> {
    const now = await read();
    if (now.unreadable) throw new Error("Could not load your dashboard");
    return joined([...(now.layout ?? shown)], [...(draft ?? shown)], [...shown]).value;
  }

  return {
    /** The account's own isn't known yet; what shows is the default. */
    loading: load.state === "loading",
    layout: draft ?? shown,
    editing: draft !== null,
    busy,
    edit,
    change: setDraft,
    cancel: () => setDraft(null),
    save: () =>
      store(joinedWithOthers, {
        done: "Dashboard saved.",
        failed: "Could not save your dashboard",
      }),
    reset: () =>
      store(null, {
        done: "Back to the default dashboard.",
        failed: "Could not reset your dashboard",
      }),
    /** Tries again to read what could not be read. */
    retry: () => stored.unreadable && load.reload(),
  };
}
