/** Who is signed in, what waits for them, and the saved views of their contacts. */
import { create } from "zustand";
import type { ListedView } from "../../bridge/contract/tags.ts";
import { bridge } from "../api/forward.ts";
import { forgetWithSession, thisSession } from "../api/this-session.ts";
import { shareReads } from "./share-reads.ts";

interface Profile {
  displayName: string;
  firstName: string;
  /** The trade, as chosen in the first-run wizard. */
  role: string | null;
}

interface AppState extends Profile {
  emailUnreadCount: number;
  emailConfigured: boolean;
  taskOverdue: boolean;
  userEmail: string;
  userId: string;
  emailVerified: boolean;
  /** Sees the staff console. */
  isAdmin: boolean;
  /** Whether the phone numbers are on the user's own Twilio account or held by Halvery. */
  billingModel: "byo" | "managed";
  confirmDeletes: boolean;
  savedViews: ListedView[];
  /** Settles when the badges are current; with `maxAgeMs`, a younger read will do. */
  refreshBadges: (options?: { maxAgeMs?: number }) => Promise<void>;
  refreshSavedViews: () => Promise<void>;
  /** Takes over what the settings of this computer say. */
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
    // What can't be asked for now stays as it was: "Email" must not leave the sidebar with the network.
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
forgetWithSession(useAppStore);
