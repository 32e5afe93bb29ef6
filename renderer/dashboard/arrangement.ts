/** The home screen's arrangement as the account keeps it, and the changes to it that are being tried out. */
import { useState } from "react";
import { toast } from "sonner";
import type { StoredLayout } from "../../bridge/contract/home.ts";
import type { DashboardLayoutItem } from "../../domain/api/home.ts";
import { apiClient } from "../app/api/client.ts";
import { cleanErrorMessage } from "../app/api/error-text.ts";
import { useLoad } from "../ui/use-load.ts";
import { CARDS } from "./cards/index.tsx";
import {
  type DashboardLayout,
  DEFAULT_DASHBOARD_LAYOUT,
  inReadingOrder,
  normalizeDashboardLayout,
} from "./layout.ts";
import { isWidgetKey, type WidgetKey } from "./widgets.ts";

/** What takes the place of these cards in the default arrangement until they can show something. */
const STAND_INS: Partial<Record<string, WidgetKey>> = {
  glance_replies: "stat_contacts",
  glance_owed: "stat_won",
  needs_reply: "activity",
  invoices_outstanding: "contacts_by_status",
};

const hasCard = (key: string) => isWidgetKey(key) && CARDS[key] !== undefined;

const defaultForNow = DEFAULT_DASHBOARD_LAYOUT.map((item) =>
  hasCard(item.key) ? item : { ...item, key: STAND_INS[item.key] ?? item.key },
);

/** The cards of a saved arrangement that there are, each once and with a place that can be read. */
export function shownLayout(saved: unknown): DashboardLayout {
  const layout = normalizeDashboardLayout(saved);
  const items = layout === DEFAULT_DASHBOARD_LAYOUT ? defaultForNow : layout;
  const placeable = items.filter(
    ({ key, x, y, w, h }) => hasCard(key) && [x, y, w, h].every(Number.isFinite),
  );
  const once = Map.groupBy(placeable, ({ key }) => key).values();
  const shown = [...once].flatMap(([first]) => first ?? []);
  return shown.length > 0 || items === defaultForNow ? inReadingOrder(shown) : shownLayout(null);
}

type Stored = StoredLayout<DashboardLayoutItem[]>;

const { get, save, reset } = apiClient.dashboardLayout;

const read = (): Promise<Stored> =>
  Promise.try(get).catch(() => ({ layout: null, unreadable: true }));

export type Arrangement = ReturnType<typeof useArrangement>;

export function useArrangement() {
  const stored = useLoad(read, []);
  const [draft, setDraft] = useState<DashboardLayout | null>(null);
  const [busy, setBusy] = useState(false);
  const shown = shownLayout(stored.state === "there" ? stored.value.layout : null);
  const keep = (now: Stored) => stored.state === "there" && stored.change(() => now);

  /** The changes stay to be tried again when storing fails. */
  async function store(write: () => Promise<Stored>, done: string, failed: string) {
    setBusy(true);
    try {
      keep(await write());
      setDraft(null);
      toast(done);
    } catch (failure) {
      toast.error(cleanErrorMessage(failure, failed));
    }
    setBusy(false);
  }

  /** Changes to the default, which shows when the account's own could not be read, must not replace that one. */
  async function keepUnread() {
    if (stored.state === "there" && !stored.value.unreadable) return;
    const now = await read();
    if (now.unreadable) throw new Error("");
    keep(now);
    if (now.layout) {
      throw new Error(
        "Your own arrangement has only loaded now. Done replaces it, Cancel brings it back.",
      );
    }
  }

  return {
    /** The account's own isn't known yet; what shows is the default. */
    loading: stored.state === "loading",
    layout: draft ?? shown,
    editing: draft !== null,
    busy,
    edit: () => setDraft(shown),
    change: setDraft,
    cancel: () => setDraft(null),
    save: () =>
      store(
        async () => {
          await keepUnread();
          const layout = [...(draft ?? shown)];
          await save(layout);
          return { layout };
        },
        "Dashboard saved.",
        "Could not save your dashboard",
      ),
    reset: () =>
      store(
        async () => {
          await reset();
          return { layout: null };
        },
        "Back to the default dashboard.",
        "Could not reset your dashboard",
      ),
    reload: stored.reload,
  };
}
