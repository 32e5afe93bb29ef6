/** What the window shows, by mode. */
import { useEffect } from "react";
import { HashRouter } from "react-router";
import { ToastArea } from "../ui/toast.tsx";
import { SIGN_OUT_EVENT } from "./api/watch.ts";
import { AppLayout } from "./chrome/layout.tsx";
import { OnboardingWizard } from "./onboarding/wizard.tsx";
import { Pages } from "./routes.tsx";
import { enterApp, signOut, startSession } from "./session.ts";
import { SignInScreen } from "./sign-in/sign-in-screen.tsx";
import { SignUpScreen } from "./sign-in/sign-up-screen.tsx";
import { useRootStore } from "./stores/root.ts";

const show = useRootStore.setState;

export function AppRoot() {
  const { mode, signInPrefill, onboardingUser } = useRootStore();

  useEffect(() => {
    window.addEventListener(SIGN_OUT_EVENT, signOut);
    return () => window.removeEventListener(SIGN_OUT_EVENT, signOut);
  }, []);

  if (mode === "loading") return null;
  if (mode === "signin") {
    return (
      <SignInScreen
        prefill={signInPrefill}
        onSignedIn={(user) => startSession(user, false)}
        onSignUp={() => show({ mode: "signup", signInPrefill: null })}
      />
    );
  }
  if (mode === "signup") {
    return (
      <SignUpScreen
        onSignedIn={(user) => startSession(user, false)}
        onSignIn={(prefill) => show({ mode: "signin", signInPrefill: prefill ?? null })}
      />
    );
  }
  if (mode === "onboarding" && onboardingUser) {
    return (
      <OnboardingWizard user={onboardingUser} onDone={(user, path) => enterApp(user, `#${path}`)} />
    );
  }
  return (
    <HashRouter>
      <AppLayout>
        <Pages />
      </AppLayout>
      <ToastArea />
    </HashRouter>
  );
}
