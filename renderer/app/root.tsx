import { useEffect, useState } from "react";
import { createHashRouter } from "react-router";
import { RouterProvider } from "react-router/dom";
import { useCutOffWork } from "../import/cut-off.ts";
import { DropToImport } from "../import/drop.tsx";
import { useRootStore } from "../stores/window.ts";
import { BrandMark } from "../ui/brand-mark.tsx";
import { ConfirmDialogHost } from "../ui/confirm-dialog.tsx";
import { onDemand } from "../ui/on-demand.ts";
import { ToastArea } from "../ui/toast.tsx";
import { useAskBeforeLeaving } from "./ask-before-leaving.ts";
import { AppLayout } from "./chrome/layout.tsx";
import { CreateDialogHost, closeOnLeaving } from "./create-dialog.tsx";
import { OnboardingWizard } from "./onboarding/wizard.tsx";
import { CommandPalette } from "./palette/command-palette.tsx";
import { Pages } from "./routes.tsx";
import { enterApp, findSession, startSession } from "./session.ts";
import { useShortcuts } from "./shortcuts.ts";
import { SignInScreen } from "./sign-in/sign-in-screen.tsx";
import { SignUpScreen } from "./sign-in/sign-up-screen.tsx";

const FeedbackDialog = onDemand(
  async () => (await import("../help/feedback/dialog.tsx")).FeedbackDialog,
);

const setState = useRootStore.setState;

export function AppRoot() {
  const mode = useRootStore((state) => state.mode);
  const signInPrefill = useRootStore((state) => state.signInPrefill);
  const onboardingUser = useRootStore((state) => state.onboardingUser);

  if (mode === "loading") return <LoadingScreen />;
  if (mode === "signin") {
    return (
      <SignInScreen
        prefill={signInPrefill}
        onSignedIn={(user) => startSession(user, false)}
        onTryAgain={findSession}
        onSwitchToSignUp={(email) =>
          setState({ mode: "signup", signInPrefill: prefillEmail(email) })
        }
      />
    );
  }
  if (mode === "signup") {
    return (
      <SignUpScreen
        email={signInPrefill?.email}
        onSignedIn={(user) => startSession(user, false)}
        onSwitchToSignIn={(email) =>
          setState({ mode: "signin", signInPrefill: prefillEmail(email) })
        }
        onGoogleRefused={(refusal) => setState({ mode: "signin", signInPrefill: refusal })}
      />
    );
  }
  if (mode === "onboarding" && onboardingUser) {
    return <OnboardingWizard user={onboardingUser} onComplete={enterApp} />;
  }
  return <App />;
}

const prefillEmail = (email: string) => ({ code: "", email, message: "" });

/** Logo and text appear late, because the service usually replies before. */
const LoadingScreen = () => (
  <div className="grid h-dvh animate-fade place-content-center justify-items-center gap-4 [animation-delay:1s] [animation-fill-mode:backwards]">
    <BrandMark height={40} motion="loading" />
    <p className="animate-fade text-second [animation-delay:4s] [animation-fill-mode:backwards]">
      Waiting for your account…
    </p>
  </div>
);

function App() {
  const [router] = useState(() => createHashRouter([{ path: "*", Component: Frame }]));
  useEffect(() => closeOnLeaving(router), [router]);
  useEffect(() => () => router.dispose(), [router]);
  return <RouterProvider router={router} />;
}

function Frame() {
  // Subscribe to `redraws`, because the router draws this component only when the route changes.
  useRootStore((state) => state.redraws);
  useShortcuts();
  useAskBeforeLeaving();
  useCutOffWork();
  return (
    <>
      <AppLayout>
        <Pages />
      </AppLayout>
      <CommandPalette />
      <CreateDialogHost />
      <ConfirmDialogHost />
      <DropToImport />
      <FeedbackDialog />
      <ToastArea />
    </>
  );
}
