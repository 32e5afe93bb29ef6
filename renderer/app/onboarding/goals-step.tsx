/** The setup list is sorted by these goals. */
import { useState } from "react";
import type { SetupKey } from "../../../domain/setup.ts";
import { apiClient } from "../../api/client.ts";
import { TickIcon } from "../../dashboard/setup/round-tick.tsx";
import { classes } from "../../ui/classes.ts";
import { WizardButton, WizardPage, type WizardState } from "./wizard-page.tsx";

const ONBOARDING_GOALS: { key: SetupKey; label: string; blurb: string }[] = [
  {
    key: "twilio",
    label: "Text and call my contacts",
    blurb: "From your own Twilio number. Replies land here, next to the contact.",
  },
  {
    key: "email",
    label: "Email from my own address",
    blurb: "Send and read replies in Halvery. Campaigns to many people too.",
  },
  {
    key: "invoice",
    label: "Send invoices and get paid",
    blurb: "Pay links, automatic receipts, and an overdue filter.",
  },
  {
    key: "booking",
    label: "Let people book time with me",
    blurb: "A link with your real availability. Confirmations and reminders included.",
  },
  {
    key: "mcp",
    label: "Run it from Claude or ChatGPT",
    blurb: "Ask questions and give instructions in plain English, on your real data.",
  },
];

export function GoalsStep(wizard: WizardState) {
  const { busy, run, next } = wizard;
  const [chosen, setChosen] = useState<SetupKey[]>([]);
  const toggle = (key: SetupKey) =>
    setChosen(chosen.includes(key) ? chosen.filter((goal) => goal !== key) : [...chosen, key]);
  const save = () =>
    run(async () => {
      // Ignore errors, because the list also has a default order.
      await apiClient.dashboard.setupChecklistGoals(chosen).catch(() => {});
      next();
    });

  return (
    <WizardPage
      {...wizard}
      title="What did you come here to do?"
      text="Pick anything that applies. It sets the order of your setup list — nothing is hidden, and you can change your mind later."
      buttons={
        <WizardButton onClick={save} loading={busy} loadingLabel="Saving…">
          {chosen.length > 0 ? "Continue" : "Skip for now"}
        </WizardButton>
      }
    >
      <div className="mt-5 flex flex-col gap-2">
        {ONBOARDING_GOALS.map(({ key, label, blurb }) => (
          <Goal
            key={key}
            label={label}
            blurb={blurb}
            chosen={chosen.includes(key)}
            onToggle={() => toggle(key)}
          />
        ))}
      </div>
    </WizardPage>
  );
}

interface GoalProps {
  label: string;
  blurb: string;
  chosen: boolean;
  onToggle: () => void;
}

function Goal({ label, blurb, chosen, onToggle }: GoalProps) {
  return (
    <button
      type="button"
      aria-pressed={chosen}
      onClick={onToggle}
      style={{ background: chosen ? "var(--selected)" : undefined }}
      className={classes(
        "flex items-center gap-3 rounded-lg border border-edge px-4 py-3 text-left transition-colors hover:border-edge-strong",
        !chosen && "bg-sheet",
      )}
    >
      <span className="min-w-0 flex-1">
        <span className="block font-semibold">{label}</span>
        <span className="block text-second">{blurb}</span>
      </span>
      <TickIcon on={chosen} />
    </button>
  );
}
