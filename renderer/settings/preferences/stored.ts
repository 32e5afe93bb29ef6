/** What the preferences page changes with its button: some of it kept on this computer, some in the account. */
import { toast } from "sonner";
import type { AuthUser } from "../../../bridge/contract/identity.ts";
import { apiClient } from "../../api/client.ts";
import { bridge } from "../../api/forward.ts";
import { listCache } from "../../api/list-cache.ts";
import type { useChange } from "../../records/form/use-change.ts";
import { useAppStore } from "../../stores/app.ts";
import { confirm } from "../../ui/confirm.ts";

export const SYSTEM_TIME_ZONE = Intl.DateTimeFormat().resolvedOptions().timeZone;

const OF_THIS_COMPUTER = {
  email: "",
  timezone: SYSTEM_TIME_ZONE,
  default_screen: "dashboard",
  confirm_deletes: "1",
  close_to_tray: "1",
  notifications_enabled: "1",
  notifications_advance_min: "5",
};

const OF_THE_USER = {
  first_name: "",
  last_name: "",
  display_name: "",
  role: "",
  country: "",
};

/** Each as text; a switch is "1" or "0". */
export type Preferences = typeof OF_THIS_COMPUTER & typeof OF_THE_USER;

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
  const here = keysOf(OF_THIS_COMPUTER).map((key) => [key, settings[key] ?? OF_THIS_COMPUTER[key]]);
  return {
    ...Object.fromEntries(here),
    ...OF_THE_USER,
    ...(session && profileOf(session.user)),
    // The account's own is the one that reminders and calendars go by.
    ...(session?.user.timezone && { timezone: session.user.timezone }),
  };
}

/** What differs; with the same in both there is nothing to save. */
export const changesOf = (before: Preferences, now: Preferences): Partial<Preferences> =>
  Object.fromEntries(Object.entries(now).filter(([key, value]) => value !== at(before, key)));

type ProfileChange = ReturnType<typeof useChange>;

/** Answers what has been stored, which is less than asked for when the account could not be reached. */
export async function saveHere(
  changes: Partial<Preferences>,
  change: ProfileChange,
): Promise<Partial<Preferences>> {
  const stored = pick(changes, OF_THIS_COMPUTER);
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
  const profile = pick(changes, OF_THE_USER);
  if (Object.keys(profile).length === 0) return {};
  const { role } = profile;
  const renames = Boolean(role) && (await askToRenameStages(role as string));
  // Only what was changed: a trade that the list doesn't offer stays as it is.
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

function profileOf(user: AuthUser): typeof OF_THE_USER {
  const { first_name, last_name, display_name, role, country } = user;
  return {
    country,
    first_name: first_name ?? "",
    last_name: last_name ?? "",
    display_name: display_name ?? "",
    role: !role || WORK_ROLE_OPTIONS.has(role) ? (role ?? "") : "other",
  };
}

const keysOf = <T extends object>(of: T) => Object.keys(of) as (keyof T & string)[];
const at = (of: object, key: string) => (of as Record<string, string>)[key];
const pick = <T extends object>(changes: Partial<Preferences>, wanted: T): Partial<T> =>
  Object.fromEntries(Object.entries(changes).filter(([key]) => key in wanted)) as Partial<T>;
