/** The user who is signed in, the counts in the sidebar, and the saved views of contacts. */
import { create } from "zustand";
import type { ListedView } from "../../bridge/contract/tags.ts";
import { bridge } from "../api/forward.ts";
import { resetWithSession, thisSession } from "../api/this-session.ts";
import { shareReads } from "./share-reads.ts";

interface Profile {
  displayName: string;
  firstName: string;
  /** The trade that the user chose in the first-run wizard. */
  role: string | null;
}

interface AppState extends Profile {
  emailUnreadCount: number;
  emailConfigured: boolean;
  taskOverdue: boolean;
  userEmail: string;
  userId: string;
  emailVerified: boolean;
  /** May open the staff console. */
  isAdmin: boolean;
  /** "byo" if the numbers are on the user's own Twilio account, "managed" if on Halvery's. */
  billingModel: "byo" | "managed";
  confirmDeletes: boolean;
  savedViews: ListedView[];
  /** Loads the counts in the sidebar. With `maxAgeMs`, does nothing if they are younger. */
  refreshBadges: (options?: { maxAgeMs?: number }) => Promise<void>;
  refreshSavedViews: () => Promise<void>;
  /** Applies the settings of this computer. */
  hydrateUser: (settings: Record<string, string | null>) => void;
  setProfile: (profile: Partial<Profile>) => void;
}

export const useAppStore = create<AppState>()((set, get) => ({
  displayName: "You",
  firstName: "",
  role: null,
  emailUnreadCount: 0,
  emailConfigured: false,
  taskOverdue: false,
  userEmail: "",
  userId: "",
  emailVerified: true,
  isAdmin: false,
  billingModel: "byo",
  confirmDeletes: true,
  savedViews: [],

  refreshBadges: shareReads(async () => {
    const current = thisSession();
    // Keep the old value after an error: "Email" must not disappear from the sidebar while offline.
    const [taskOverdue, emailUnreadCount, emailConfigured] = await Promise.all([
      bridge.tasks.overdueCount().then(
        (overdue) => overdue > 0,
        () => get().taskOverdue,
      ),
      bridge.email.unreadCount().catch(() => get().emailUnreadCount),
      bridge.email.isConfigured().catch(() => get().emailConfigured),
    ]);
    if (current()) set({ taskOverdue, emailUnreadCount, emailConfigured });
  }),

  async refreshSavedViews() {
    const current = thisSession();
    const views = await bridge.savedViews.list("contacts").catch(() => null);
    if (views && current()) set({ savedViews: views });
  },

  hydrateUser: (settings) => set({ confirmDeletes: settings.confirm_deletes !== "0" }),
  setProfile: (profile) => set(profile),
}));
resetWithSession(useAppStore);
