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

/** Restores the last session. Runs when the window opens, and again if the service couldn't be reached then. */
export async function findSession(): Promise<void> {
  const settings = readSettings();
  const isNew = loadSignInOptions();
  try {
    // Send both requests at once, because each of them waits long if the service can't be reached.
    const sessions = bridge.auth.sessionsList();
    sessions.catch(() => {});
    const session = await bridge.auth.getActiveSession();
    if (session) return await startSession(session.user, true, settings);
    const signInPrefill = await sessions.then(waitingMessage).catch(() => null);
    useRootStore.setState({ mode: (await isNew) ? "signup" : "signin", signInPrefill });
  } catch (failure) {
    // An error in the program itself. If the service can't be reached, the requests still return.
    const signInPrefill = { code: "", email: null, message: cleanErrorMessage(failure) };
    useRootStore.setState({ mode: "signin", signInPrefill });
  }
}

/** Returns true if nobody has an account on this computer yet. */
async function loadSignInOptions(): Promise<boolean> {
  try {
    const { google, isNew } = await bridge.auth.waysIn();
    useRootStore.setState({ hasGoogle: google });
    return isNew;
  } catch {
    // Without a reply, the screens offer all ways to sign in.
    return false;
  }
}

/** Returns the message about a session that waits for the service, or null if there is no session. */
async function waitingMessage(reply: IpcResult): Promise<SignInPrefill | null> {
  // A successful reply also means that there is a session: the service may have come back just now.
  if (!reply.ok && reply.code !== "NETWORK") return null;
  const reason = reasonIn(reply);
  const waiting = reason
    ? `You are still signed in. ${reason}`
    : "You are still signed in, but Halvery can't reach your account.";
  // If the service replies, loading records shows what is wrong, such as a missing file.
  const message = reply.ok
    ? await bridge.deals.pipelines.list().then(() => waiting, cleanErrorMessage)
    : waiting;
  return { code: SESSION_WAITS, email: null, message };
}

/** `isRestored` is false if the user has just signed in. */
export async function startSession(
  user: AuthUser,
  isRestored: boolean,
  settings = readSettings(),
): Promise<void> {
  claimDrafts(user.id);
  rememberLocation(user);
  const crashRoute = isRestored ? routeBeforeCrash() : undefined;
  const entered =
    user.onboarding_completed_at === null
      ? openOnboarding(user)
      : enterApp(user, crashRoute, settings);
  reconcileTimeZone(isRestored ? { timezone: user.timezone ?? null } : user, {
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
  if (crashRoute) {
    toast("Halvery's window had crashed.", {
      description: "What you typed is kept: open the same form again to go on.",
      duration: 8000,
    });
  }
}

function openOnboarding(user: AuthUser): void {
  applyUserProfile(user);
  useRootStore.setState({ onboardingUser: user, mode: "onboarding" });
}

/** Reads the settings of this computer. */
const readSettings = () => bridge.settings.getAll().catch(() => null);

/** Opens the app at the given route, otherwise at the user's start screen. */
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
  // Let the page send its own requests first.
  await page;
  if (!current()) return;
  void refreshBadges();
  void refreshSavedViews();
  void loadHomeCurrency();
  // Formatting the first amount is slow, so do it now, while the page waits for its data.
  formatCents(0);
  // The service fetches new emails when a session starts, so update the counts again a little later.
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
 * Shows the sign-in screen at once, without waiting for the service. If the user signs out, their unsaved text is
 * deleted. If the service has ended the session, the text is kept, and a message says so.
 */
export function signOut(event: Event): void {
  const endedByService = event instanceof CustomEvent && event.detail === true;
  const email = useAppStore.getState().userEmail;
  const message = "You were signed out. Sign in to go on: what you typed is kept.";
  endThisSession();
  if (!endedByService) deleteDrafts();
  useRootStore.setState({
    ...useRootStore.getInitialState(),
    hasGoogle: useRootStore.getState().hasGoogle,
    mode: "signin",
    signInPrefill: endedByService ? { code: "", email, message } : null,
  });
  bridge.auth.signOut().catch(() => {});
}
