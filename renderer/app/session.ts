/** The page's side of a session: how it is found or begun, entered and ended. */
import { toast } from "sonner";
import type { AuthUser } from "../../bridge/contract/identity.ts";
import type { IpcResult } from "../../bridge/result.ts";
import { identifyUser, track } from "../analytics/index.ts";
import { apiClient } from "../api/client.ts";
import { bridge } from "../api/forward.ts";
import { listCache } from "../api/list-cache.ts";
import { endThisSession, thisSession, whenSessionEnds } from "../api/this-session.ts";
import { SESSION_STARTED_EVENT } from "../api/watch.ts";
import { rememberLocation } from "../api/whole-days.ts";
import { useAppStore } from "../stores/app.ts";
import { useAppearanceStore } from "../stores/appearance.ts";
import { claimDrafts, deleteDrafts } from "../stores/drafts.ts";
import { loadHomeCurrency } from "../stores/home-currency.ts";
import { SESSION_WAITS, type SignInPrefill, useRootStore } from "../stores/window.ts";
import { useConfirmStore } from "../ui/confirm.ts";
import { cleanErrorMessage, reasonIn } from "../ui/error-text.ts";
import { formatCents, setHomeCurrency } from "../ui/money.ts";
import { syncAppearanceWithAccount } from "./appearance-sync.ts";
import { loadPage } from "./routes.tsx";
import { routeBeforeCrash, startScreen } from "./start-screen.ts";
import { deviceTimeZone, reconcileTimeZone } from "./time-zone.ts";

/** Looks for a session from before: when the window opens, and again when the service could not be reached then. */
export async function findSession(): Promise<void> {
  const settings = readSettings();
  const isNew = askWaysIn();
  try {
    // Asked at the same time, since a service that can't be reached lets each question wait.
    const kept = bridge.auth.sessionsList();
    kept.catch(() => {});
    const session = await bridge.auth.getActiveSession();
    if (session) return await startSession(session.user, true, settings);
    const signInPrefill = await kept.then(whyItWaits).catch(() => null);
    useRootStore.setState({ mode: (await isNew) ? "signup" : "signin", signInPrefill });
  } catch (failure) {
    // Only the program itself can be the reason; it answers also when the service doesn't.
    const signInPrefill = { code: "", email: null, message: cleanErrorMessage(failure) };
    useRootStore.setState({ mode: "signin", signInPrefill });
  }
}

/** Answers whether nobody has an account here yet. */
async function askWaysIn(): Promise<boolean> {
  try {
    const { google, isNew } = await bridge.auth.waysIn();
    useRootStore.setState({ hasGoogle: google });
    return isNew;
  } catch {
    // The screens offer all they have.
    return false;
  }
}

/** What to say of a session that waits for the service; null when there is none. */
async function whyItWaits(reply: IpcResult): Promise<SignInPrefill | null> {
  // It may just have come back.
  if (!reply.ok && reply.code !== "NETWORK") return null;
  const reason = reasonIn(reply);
  const waiting = reason
    ? `You are still signed in. ${reason}`
    : "You are still signed in, but Halvery can't reach your account.";
  // Where the service answers, it can say what is wrong with the records, such as a missing file.
  const message = reply.ok
    ? await bridge.deals.pipelines.list().then(() => waiting, cleanErrorMessage)
    : waiting;
  return { code: SESSION_WAITS, email: null, message };
}

/** `stored` tells a session that was found from one that has just been begun. */
export async function startSession(
  user: AuthUser,
  stored: boolean,
  settings = readSettings(),
): Promise<void> {
  claimDrafts(user.id);
  rememberLocation(user);
  const before = stored ? routeBeforeCrash() : undefined;
  const entered =
    user.onboarding_completed_at === null
      ? beginOnboarding(user)
      : enterApp(user, before, settings);
  reconcileTimeZone(stored ? { timezone: user.timezone ?? null } : user, {
    deviceTz: deviceTimeZone,
    getMe: async () => {
      const session = await bridge.auth.getActiveSession();
      if (!session) throw new Error("No session");
      return rememberLocation(session.user);
    },
    patchMe: (fields) =>
      apiClient.onboarding.updateProfile({ ...fields, before: { timezone: null } }),
  }).catch(() => {});
  await entered;
  if (before) {
    toast("Halvery's window had crashed.", {
      description: "What you typed is kept: open the same form again to go on.",
      duration: 8000,
    });
  }
}

function beginOnboarding(user: AuthUser): void {
  applyUserProfile(user);
  useRootStore.setState({ onboardingUser: user, mode: "onboarding" });
}

/** Those of this computer. */
const readSettings = () => bridge.settings.getAll().catch(() => null);

/** Opens the app, at the screen the user starts with unless a route is given. Only the settings are waited for. */
export async function enterApp(
  user: AuthUser,
  route?: string,
  reading = readSettings(),
): Promise<void> {
  const current = thisSession();
  const settings = await reading;
  if (!current()) return;
  const start = route ?? startScreen(settings?.default_screen);
  const page = loadPage(start);
  if (settings) useAppearanceStore.getState().hydrate(settings);
  void syncAppearanceWithAccount(settings ?? {});

  const { refreshBadges, refreshSavedViews, hydrateUser } = useAppStore.getState();
  hydrateUser(settings ?? {});
  applyUserProfile(user);
  identifyUser(user.id);
  track("Signed_In");
  // Its own questions come first.
  await page;
  if (!current()) return;
  void refreshBadges();
  void refreshSavedViews();
  void loadHomeCurrency();
  // A browser is slow to write its first amount; now it only waits for replies.
  formatCents(0);
  // The service fetches mail when a session starts.
  for (const delay of [2500, 8000]) setTimeout(() => current() && refreshBadges(), delay);
  location.hash = `#${start}`;
  useRootStore.setState({ onboardingUser: null, mode: "app" });
  window.dispatchEvent(new Event(SESSION_STARTED_EVENT));
}

whenSessionEnds(() => setHomeCurrency(null));
whenSessionEnds(listCache.clearAll);
whenSessionEnds(() => useConfirmStore.getState().resolve(false));
whenSessionEnds(() => toast.dismiss());

function applyUserProfile(user: AuthUser): void {
  useAppStore.getState().setProfile({
    displayName: user.display_name || (user.email.split("@")[0] ?? ""),
    firstName: user.first_name ?? "",
    role: user.role,
  });
  useAppStore.setState({
    userEmail: user.email,
    userId: user.id,
    emailVerified: user.email_verified === 1,
    isAdmin: user.is_admin === 1,
    billingModel: user.billing_model === "managed" ? "managed" : "byo",
  });
}

/**
 * Shows the sign-in screen at once, whether or not the service answers. Who signs out leaves nothing of the account
 * behind; who was signed out is told, and finds again what was typed.
 */
export function signOut(event: Event): void {
  const wasEnded = event instanceof CustomEvent && event.detail === true;
  const email = useAppStore.getState().userEmail;
  const message = "You were signed out. Sign in to go on: what you typed is kept.";
  endThisSession();
  if (!wasEnded) deleteDrafts();
  useRootStore.setState({
    ...useRootStore.getInitialState(),
    hasGoogle: useRootStore.getState().hasGoogle,
    mode: "signin",
    signInPrefill: wasEnded ? { code: "", email, message } : null,
  });
  bridge.auth.signOut().catch(() => {});
}
