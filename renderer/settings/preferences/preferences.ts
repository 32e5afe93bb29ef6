/** Loads and saves the preferences. Some are stored on this computer, the profile is stored in the account. */
import { toast } from "sonner";
import type { AuthUser } from "../../../bridge/contract/identity.ts";
import { apiClient } from "../../api/client.ts";
import { bridge } from "../../api/forward.ts";
import { listCache } from "../../api/list-cache.ts";
import type { useChange } from "../../records/form/use-change.ts";
import { useAppStore } from "../../stores/app.ts";
import { confirm } from "../../ui/confirm.ts";

export const SYSTEM_TIME_ZONE = Intl.DateTimeFormat().resolvedOptions().timeZone;

const COMPUTER_DEFAULTS = {
  email: "",
  timezone: SYSTEM_TIME_ZONE,
  default_screen: "dashboard",
  confirm_deletes: "1",
  close_to_tray: "1",
  notifications_enabled: "1",
  notifications_advance_min: "5",
};

const PROFILE_DEFAULTS = {
  first_name: "",
  last_name: "",
  display_name: "",
  role: "",
  country: "",
};

/** All values are texts. A switch is "1" or "0". */
export type Preferences = typeof COMPUTER_DEFAULTS & typeof PROFILE_DEFAULTS;

export const WORK_ROLE_OPTIONS: ReadonlyMap<string, string> = new Map([
  ["", "—"],
  ["saas", "Solo SaaS / indie"],
  ["consultant", "Marketing / consulting"],
  ["coach", "Coach / creator"],
  ["freelance", "Agency / freelance"],
  ["sales", "Sales / SDR"],
  ["real_estate", "Real estate"],
  ["mortgage", "Mortgage / lending"],
  ["other", "Something else"],
]);

export async function readPreferences(): Promise<Preferences> {
  const [settings, session] = await Promise.all([
    apiClient.settings.getAll(),
    bridge.auth.getActiveSession().catch(() => null),
  ]);
  const here = keysIn(COMPUTER_DEFAULTS).map((key) => [
    key,
    settings[key] ?? COMPUTER_DEFAULTS[key],
  ]);
  return {
    ...Object.fromEntries(here),
    ...PROFILE_DEFAULTS,
    ...(session && profileOf(session.user)),
    // Reminders and calendars use the time zone of the account, so show this one.
    ...(session?.user.timezone && { timezone: session.user.timezone }),
  };
}

/** Returns only the values that differ. */
export const changesOf = (before: Preferences, now: Preferences): Partial<Preferences> =>
  Object.fromEntries(Object.entries(now).filter(([key, value]) => value !== valueAt(before, key)));

type ProfileChange = ReturnType<typeof useChange>;

/** Returns what was saved. The time zone is missing if it couldn't be saved in the account. */
export async function saveComputerSettings(
  changes: Partial<Preferences>,
  change: ProfileChange,
): Promise<Partial<Preferences>> {
  const stored = pick(changes, COMPUTER_DEFAULTS);
  await Promise.all(
    Object.entries(stored).map(([key, value]) => apiClient.settings.set(key, value)),
  );
  if (stored.confirm_deletes !== undefined) useAppStore.getState().hydrateUser(stored);
  if (stored.timezone !== undefined) {
    try {
      await change({ timezone: stored.timezone }, apiClient.onboarding.updateProfile);
    } catch {
      toast.error("Time zone changed on this device only.", {
        description:
          "It could not be saved to your account, so calendar sync still uses the old one. Save it again to retry.",
      });
      delete stored.timezone;
    }
  }
  return stored;
}

export async function saveProfile(
  changes: Partial<Preferences>,
  change: ProfileChange,
): Promise<Partial<Preferences>> {
  const profile = pick(changes, PROFILE_DEFAULTS);
  if (Object.keys(profile).length === 0) return {};
  const { role } = profile;
  const renames = Boolean(role) && (await askToRenameStages(role as string));
  // Send only changed fields, so that a role that isn't in the list is kept.
  const patch = Object.fromEntries(
    Object.entries(profile).map(([key, value]) => [key, value.trim() || null]),
  );
  const user = await change(patch, apiClient.onboarding.updateProfile);
  useAppStore.getState().setProfile({
    displayName: user.display_name || (user.email.split("@")[0] ?? ""),
    firstName: user.first_name ?? "",
    role: user.role,
  });
  if (renames) await apiClient.onboarding.renameStagesForRole(role as string);
  if (role !== undefined) listCache.invalidate("deals");
  return profileOf(user);
}

const askToRenameStages = (role: string) =>
  confirm({
    title: `Rename deal stages to match ${WORK_ROLE_OPTIONS.get(role) ?? role}?`,
    body: "Your existing deals won't be deleted — stages will just be renamed to match the new industry defaults.",
    confirmLabel: "Rename stages",
    cancelLabel: "Keep current stages",
    danger: false,
  });

function profileOf(user: AuthUser): typeof PROFILE_DEFAULTS {
  const { first_name, last_name, display_name, role, country } = user;
  return {
    country,
    first_name: first_name ?? "",
    last_name: last_name ?? "",
    display_name: display_name ?? "",
    role: !role || WORK_ROLE_OPTIONS.has(role) ? (role ?? "") : "other",
  };
}

const keysIn = <T extends object>(of: T) => Object.keys(of) as (keyof T & string)[];
const valueAt = (of: object, key: string) => (of as Record<string, string>)[key];
const pick = <T extends object>(changes: Partial<Preferences>, wanted: T): Partial<T> =>
  Object.fromEntries(Object.entries(changes).filter(([key]) => key in wanted)) as Partial<T>;
