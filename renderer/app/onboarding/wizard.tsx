/** Stands where the first-run wizard will be. */
import { useState } from "react";
import type { AuthUser } from "../../../bridge/contract/session.ts";
import { PrimaryButton } from "../../ui/button.tsx";
import { FormNotice } from "../../ui/form.tsx";
import { apiClient } from "../api/client.ts";
import { cleanErrorMessage } from "../api/error-text.ts";

interface OnboardingWizardProps {
  user: AuthUser;
  /** The updated user, and the route to open. */
  onDone: (user: AuthUser, path: string) => Promise<void>;
}

export function OnboardingWizard({ user, onDone }: OnboardingWizardProps) {
  const [failure, setFailure] = useState("");
  const finish = async () => {
    try {
      await onDone(await apiClient.onboarding.complete(), "/dashboard");
    } catch (failure) {
      setFailure(cleanErrorMessage(failure));
    }
  };
  return (
    <main className="grid min-h-dvh place-content-center gap-4">
      <h1 className="text-title">Welcome, {user.first_name || user.display_name || user.email}</h1>
      {failure && <FormNotice tone="danger">{failure}</FormNotice>}
      <PrimaryButton onClick={finish}>Open Halvery</PrimaryButton>
    </main>
  );
}
