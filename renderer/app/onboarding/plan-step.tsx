import { Lightbulb } from "lucide-react";
import { apiClient } from "../../api/client.ts";
import { loadSetupSteps } from "../../dashboard/setup/steps.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Callout } from "../../ui/page.tsx";
import { useLoad } from "../../ui/use-load.ts";
import { PlanChecklist } from "./plan-checklist.tsx";
import { WizardButton, WizardPage, type WizardState } from "./wizard-page.tsx";

const HOME = "/dashboard";

export function PlanStep(wizard: WizardState) {
  const { busy, complete } = wizard;
  const steps = useLoad(loadSetupSteps, []);
  const startWithExamples = () =>
    complete(HOME, async () => {
      // Ignore errors, because the dashboard also works without examples.
      await apiClient.onboarding.demoDataSeed().catch(() => {});
    });
  const wantsToText =
    steps.state === "loaded" &&
    steps.value.some(({ key, optional }) => key === "twilio" && !optional);
  const nothingToDo = steps.state === "loaded" && steps.value.length === 0;

  return (
    <WizardPage
      {...wizard}
      title={nothingToDo ? "You're all set" : "Here's your plan"}
      text={nothingToDo && "Your dashboard comes next: what today holds, and where things stand."}
      buttons={
        <>
          <WizardButton loading={busy} loadingLabel="Finishing…" onClick={() => complete(HOME)}>
            Open my dashboard
          </WizardButton>
          <SecondaryButton disabled={busy} onClick={startWithExamples} className="h-10!">
            Start me off with example data
          </SecondaryButton>
        </>
      }
      note="A handful of fake contacts, a deal and a task so the screens aren't empty while you look around. Delete them any time from Settings."
    >
      {!nothingToDo && (
        <>
          <PlanChecklist steps={steps} busy={busy} onOpen={complete} />
          <p className="mt-3 text-second">
            The same list lives on your dashboard under{" "}
            <strong className="font-semibold text-ink">Set up</strong>, with these guides, until
            everything is done or you hide it.
          </p>
        </>
      )}
      {wantsToText && <SmsTip />}
    </WizardPage>
  );
}

function SmsTip() {
  return (
    <div className="mt-3">
      <Callout
        icon={Lightbulb}
        tone="info"
        title="Doing cold outreach by SMS?"
        body={
          <>
            Turn on <strong className="font-semibold">Settings → SMS compliance</strong> to
            auto-append "Reply STOP to opt out" to your outbound messages — strongly recommended for
            the first message to a new contact, often required by U.S. carriers for
            marketing-categorized campaigns.
          </>
        }
      />
    </div>
  );
}
