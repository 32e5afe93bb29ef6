/** The user's layout of the sidebar, stored in the account. */
import { toast } from "sonner";
import { create } from "zustand";
import type { NavLayout } from "../../domain/api/settings.ts";
import { mergeChanges } from "../../domain/changes.ts";
import { apiClient } from "../api/client.ts";
import { resetWithSession, thisSession } from "../api/this-session.ts";
import { cleanErrorMessage } from "../ui/error-text.ts";
import { createQueue } from "../ui/queue.ts";
import { defaultNavLayout, normalizeNavLayout } from "./nav-order.ts";

interface NavLayoutState {
  /** Null for the default layout. */
  layout: NavLayout | null;
  /** The layout in the account. Undefined if it couldn't be loaded. */
  stored?: NavLayout | null;
  loaded: boolean;
  /** Whether the user has changed it. */
  custom: boolean;
  load: () => Promise<void>;
  save: (layout: unknown) => Promise<void>;
  reset: () => Promise<void>;
}

export const useNavLayoutStore = create<NavLayoutState>()((set, get) => {
  let changes = 0;
  const inTurn = createQueue();

  /** Shows a change at once, and sends the changes one after the other, so that the account keeps the last one. */
  async function change(
    layout: NavLayout | null,
    custom: boolean,
    send: () => Promise<NavLayout | null>,
    failed: string,
  ) {
    const current = thisSession();
    const number = ++changes;
    set({ layout, custom });
    try {
      await inTurn(async () => {
        if (!current()) return;
        const stored = await send();
        if (current()) set({ stored, ...(number === changes && { layout: stored }) });
      });
    } catch (failure) {
      if (!current()) return;
      if (number === changes) set({ layout: get().stored ?? null, custom: true });
      toast.error(cleanErrorMessage(failure, failed));
    }
  }

  /**
   * Merges changes that were made on another computer. If the stored layout couldn't be loaded, the user has changed
   * the default one, which must not overwrite it.
   */
  async function mergeRemoteChanges(layout: NavLayout): Promise<NavLayout> {
    const { stored: before } = get();
    const now = await readLayout();
    if (before === undefined) {
      set({ stored: now });
      if (now) throw new Error("Your sidebar order has only loaded now. Make the change again.");
    }
    const usual = defaultNavLayout();
    return normalizeNavLayout(mergeChanges(now ?? usual, layout, before ?? usual).value) ?? layout;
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
      const layout = normalizeNavLayout(wanted) ?? defaultNavLayout();
      const send = async () => {
        const joined = await mergeRemoteChanges(layout);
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
resetWithSession(useNavLayoutStore);

export const useNavLayout = (): NavLayout =>
  useNavLayoutStore((state) => state.layout) ?? defaultNavLayout();

async function readLayout(): Promise<NavLayout | null> {
  const { layout, unreadable } = await apiClient.navLayout.get();
  if (unreadable) throw new Error("Could not read the sidebar layout.");
  return normalizeNavLayout(layout);
}
