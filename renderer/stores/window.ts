/** What the window shows: nothing yet, a screen before the app, or the app. */
import { create } from "zustand";
import type { AuthUser } from "../../bridge/contract/identity.ts";

/**
 * What the sign-in screen goes on with: a typed address, a refused sign-up with Google, a session that waits for the
 * service, or why there is none.
 */
export interface SignInPrefill {
  code: string;
  email: string | null;
  message: string;
}

/** The code of a session that waits. */
export const SESSION_WAITS = "SESSION_WAITS";

interface RootState {
  mode: "loading" | "signin" | "signup" | "onboarding" | "app";
  signInPrefill: SignInPrefill | null;
  /** Whether the service takes a sign-in with Google. */
  hasGoogle: boolean;
  onboardingUser: AuthUser | null;
  paletteOpen: boolean;
  /** Counts up when everything has to be drawn again, as amounts after a change of the home currency. */
  redraws: number;
}

export const useRootStore = create<RootState>()(() => ({
  mode: "loading",
  signInPrefill: null,
  hasGoogle: true,
  onboardingUser: null,
  paletteOpen: false,
  redraws: 0,
}));

export const openPalette = () => useRootStore.setState({ paletteOpen: true });
export const redraw = () => useRootStore.setState(({ redraws }) => ({ redraws: redraws + 1 }));
