/** What the window shows: nothing yet, a screen before the app, or the app. */
import { create } from "zustand";
import type { AuthUser } from "../../../bridge/contract/session.ts";

/** A refused sign-up with Google that the sign-in screen goes on with. */
export interface SignInPrefill {
  code: string;
  email: string | null;
  message: string;
}

interface RootState {
  mode: "loading" | "signin" | "signup" | "onboarding" | "app";
  signInPrefill: SignInPrefill | null;
  onboardingUser: AuthUser | null;
  paletteOpen: boolean;
}

export const useRootStore = create<RootState>()(() => ({
  mode: "loading",
  signInPrefill: null,
  onboardingUser: null,
  paletteOpen: false,
}));
