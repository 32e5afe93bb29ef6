/** The part of the program that the window shows: sign-in, first-run wizard or app. */
import { create } from "zustand";
import type { AuthUser } from "../../bridge/contract/identity.ts";

/**
 * Input for the sign-in screen: a typed address, a refused sign-up with Google, or the reason why there is no session.
 */
export interface SignInPrefill {
  code: string;
  email: string | null;
  message: string;
}

/** Code for a stored session that has to wait, because the service can't be reached. */
export const SESSION_WAITS = "SESSION_WAITS";

interface RootState {
  mode: "loading" | "signin" | "signup" | "onboarding" | "app";
  signInPrefill: SignInPrefill | null;
  /** Whether the service supports signing in with Google. */
  hasGoogle: boolean;
  onboardingUser: AuthUser | null;
  paletteOpen: boolean;
  /** Increases when everything must be rendered again, as after a change of the home currency. */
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
