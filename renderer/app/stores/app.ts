/** Who is signed in, what waits for them, and the saved views of their contacts. */
import { create } from "zustand";
import { bridge } from "../api/forward.ts";
import { forgetWithSession, thisSession } from "../this-session.ts";
import { shareReads } from "./share-reads.ts";

export interface SavedView {
  id: string;
  entity_type: string;
  name: string;
  color: string | null;
  filter_json: string;
  position: number;
  count?: number;
}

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
  savedViews: SavedView[];
  /** Settles when the badges are current; with `maxAgeMs`, a younger read will do. */
  refreshBadges: (options?: { maxAgeMs?: number }) => Promise<void>;
  refreshSavedViews: () => Promise<void>;
  /** Takes over what the settings of this computer say. */
  hydrateUser: (settings: Record<string, string | null>) => void;
  setProfile: (profile: Partial<Profile>) => void;
}

/** Operations of areas that are still being built; each leaves when the contract has it. */
interface Coming {
  tasks: { overdueCount(): Promise<number> };
  email: { unreadCount(): Promise<number>; isConfigured(): Promise<boolean> };
  savedViews: { list(entity: string): Promise<SavedView[]> };
}
const { tasks, email, savedViews } = bridge as unknown as Coming;

export const useAppStore = create<AppState>()((set) => ({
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
    const [overdue, emailUnreadCount, emailConfigured] = await Promise.all([
      orElse(0, tasks.overdueCount),
      orElse(0, email.unreadCount),
      orElse(false, email.isConfigured),
    ]);
    if (current()) set({ taskOverdue: overdue > 0, emailUnreadCount, emailConfigured });
  }),

  async refreshSavedViews() {
    const current = thisSession();
    const views = await orElse(null, () => savedViews.list("contacts"));
    if (views && current()) set({ savedViews: views });
  },

  hydrateUser: (settings) => set({ confirmDeletes: settings.confirm_deletes !== "0" }),
  setProfile: (profile) => set(profile),
}));
forgetWithSession(useAppStore);

async function orElse<T>(fallback: T, read: () => Promise<T>): Promise<T> {
  try {
    return await read();
  } catch {
    return fallback;
  }
}
