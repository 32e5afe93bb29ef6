/** The sidebar's order as the account keeps it. */
import { toast } from "sonner";
import { create } from "zustand";
import type { NavLayout } from "../../domain/api/settings.ts";
import { joined } from "../../domain/changes.ts";
import { apiClient } from "../api/client.ts";
import { forgetWithSession, thisSession } from "../api/this-session.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { createQueue } from "../ui/queue.ts";
import { normalizeNavLayout, usualNavLayout } from "./nav-order.ts";

interface NavLayoutState {
  /** Null: the usual one. */
  layout: NavLayout | null;
  /** What the account has; absent while it could not be read. */
  stored?: NavLayout | null;
  loaded: boolean;
  /** The user has arranged it. */
  custom: boolean;
  load: () => Promise<void>;
  save: (layout: unknown) => Promise<void>;
  reset: () => Promise<void>;
}

export const useNavLayoutStore = create<NavLayoutState>()((set, get) => {
  let changes = 0;
  const inTurn = createQueue();

  /** Shows a change at once. The account gets the changes in their order, so that it keeps the latest. */
  async function change(
    layout: NavLayout | null,
    custom: boolean,
    send: () => Promise<NavLayout | null>,
    failed: string,
  ) {
    const current = thisSession();
    const mine = ++changes;
    set({ layout, custom });
    try {
      await inTurn(async () => {
        if (!current()) return;
        const stored = await send();
        if (current()) set({ stored, ...(mine === changes && { layout: stored }) });
      });
    } catch (failure) {
      if (!current()) return;
      if (mine === changes) set({ layout: get().stored ?? null, custom: true });
      toast.error(cleanErrorMessage(failure, failed));
    }
  }

  /**
   * With what another computer has changed meanwhile. A change to the usual order, shown only because the stored one was
   * not readable, must not replace that.
   */
  async function joinedWithOthers(layout: NavLayout): Promise<NavLayout> {
    const { stored: before } = get();
    const now = await readLayout();
    if (before === undefined) {
      set({ stored: now });
      if (now) throw new Error("Your sidebar order has only loaded now. Make the change again.");
    }
    const usual = usualNavLayout();
    return normalizeNavLayout(joined(now ?? usual, layout, before ?? usual).value) ?? layout;
  }

  return {
    layout: null,
    stored: undefined,
    loaded: false,
    custom: false,

    async load() {
      const current = thisSession();
      try {
        const layout = await readLayout();
        if (current()) set({ layout, stored: layout, custom: layout !== null, loaded: true });
      } catch {
        if (current()) set({ loaded: true });
      }
    },
    save(wanted) {
      const layout = normalizeNavLayout(wanted) ?? usualNavLayout();
      const send = async () => {
        const joined = await joinedWithOthers(layout);
        await apiClient.navLayout.save(joined);
        return joined;
      };
      return change(layout, true, send, "Could not save the sidebar layout.");
    },
    reset() {
      const send = async () => {
        await apiClient.navLayout.reset();
        return null;
      };
      return change(null, false, send, "Could not reset the sidebar layout.");
    },
  };
});
forgetWithSession(useNavLayoutStore);

export const useNavLayout = (): NavLayout =>
  useNavLayoutStore((state) => state.layout) ?? usualNavLayout();

async function readLayout(): Promise<NavLayout | null> {
  const { layout, unreadable } = await apiClient.navLayout.get();
  if (unreadable) throw new Error("Could not read the sidebar layout.");
  return normalizeNavLayout(layout);
}
