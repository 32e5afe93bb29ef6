import { useState } from "react";
import type { AuthUser } from "../../../bridge/contract/identity.ts";
import { track } from "../../analytics/index.ts";
import { apiClient } from "../../api/client.ts";
import { bridge } from "../../api/forward.ts";
import { cleanErrorMessage } from "../../ui/error-text.ts";
import { GoalsStep } from "./goals-step.tsx";
import { ImportStep } from "./import-step.tsx";
import { PlanStep } from "./plan-step.tsx";
import { ProfileStep } from "./profile-step.tsx";
import type { WizardState } from "./wizard-page.tsx";

interface OnboardingWizardProps {
  user: AuthUser;
  onComplete: (user: AuthUser, route: string) => Promise<void>;
}

const STEPS = [ProfileStep, GoalsStep, ImportStep, PlanStep];

export function OnboardingWizard({ user, onComplete }: OnboardingWizardProps) {
  const [index, setIndex] = useState(0);
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState("");

  async function run(work: () => Promise<void>) {
    if (busy) return;
    setBusy(true);
    setFailure("");
    try {
      await work();
    } catch (error) {
      setFailure(cleanErrorMessage(error));
    }
    setBusy(false);
  }

  const wizard: WizardState = {
    user,
    step: index + 1,
    steps: STEPS.length,
    busy,
    failure,
    run,
    runUnlessCompleted: (work) =>
      run(async () => {
        const session = await bridge.auth.getActiveSession();
        if (!session?.user.onboarding_completed_at) return work();
        await onComplete(session.user, "/dashboard");
      }),
    next: () => setIndex(index + 1),
    complete: (route, before) =>
      run(async () => {
        await before?.();
        const updated = await apiClient.onboarding.complete();
        track("Onboarding_Finished");
        await onComplete(updated, route);
      }),
  };
  const Step = STEPS[index] as (typeof STEPS)[number];
  return <Step {...wizard} />;
}
