/** The sidebar's order as the account keeps it. */
import { toast } from "sonner";
import { create } from "zustand";
import { apiClient } from "../api/client.ts";
import { forgetWithSession, thisSession } from "../api/this-session.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { DEFAULT_NAV_LAYOUT, normalizeNavLayout, type OrderedNav } from "./nav-order.ts";

interface NavLayoutState {
  layout: OrderedNav;
  /** What the account has; null while it could not be read. */
  stored: OrderedNav | null;
  loaded: boolean;
  /** The user has arranged it. */
  custom: boolean;
  load: () => Promise<void>;
  save: (layout: unknown) => Promise<void>;
  reset: () => Promise<void>;
}

export const useNavLayoutStore = create<NavLayoutState>()((set, get) => {
  let changes = 0;
  let lastSent: Promise<unknown> = Promise.resolve();

  /** Shows a change at once and sends changes one at a time, so that the account keeps the latest. */
  async function change(
    layout: OrderedNav,
    custom: boolean,
    send: () => Promise<unknown>,
    failed: string,
  ) {
    const current = thisSession();
    const mine = ++changes;
    set({ layout, custom });
    const sent = lastSent.then(async () => {
      if (!current()) return;
      await send();
      if (current()) set({ stored: layout });
    });
    lastSent = sent.catch(() => {});
    try {
      await sent;
    } catch (failure) {
      if (!current()) return;
      if (mine === changes) set({ layout: get().stored ?? DEFAULT_NAV_LAYOUT, custom: true });
      toast.error(cleanErrorMessage(failure, failed));
    }
  }

  /** A change to the default, shown only because the stored order was not readable, must not replace that order. */
  async function keepUnreadOrder(): Promise<void> {
    if (get().stored) return;
    const { layout, custom } = await readLayout();
    set({ stored: layout });
    if (custom) throw new Error("Your sidebar order has only loaded now. Make the change again.");
  }

  return {
    layout: DEFAULT_NAV_LAYOUT,
    stored: null,
    loaded: false,
    custom: false,

    async load() {
      const current = thisSession();
      const read = await readLayout().catch(() => null);
      if (!current()) return;
      set(read ? { ...read, stored: read.layout, loaded: true } : { loaded: true });
    },
    save(wanted) {
      const layout = normalizeNavLayout(wanted) ?? DEFAULT_NAV_LAYOUT;
      const send = async () => {
        await keepUnreadOrder();
        await apiClient.navLayout.save(layout);
      };
      return change(layout, true, send, "Could not save the sidebar layout.");
    },
    reset() {
      const send = () => apiClient.navLayout.reset();
      return change(DEFAULT_NAV_LAYOUT, false, send, "Could not reset the sidebar layout.");
    },
  };
});
forgetWithSession(useNavLayoutStore);

async function readLayout(): Promise<{ layout: OrderedNav; custom: boolean }> {
  const { layout, unreadable } = await apiClient.navLayout.get();
  if (unreadable) throw new Error("Could not read the sidebar layout.");
  const own = normalizeNavLayout(layout);
  return { layout: own ?? DEFAULT_NAV_LAYOUT, custom: own !== null };
}
