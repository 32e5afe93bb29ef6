/** The email of the open step is edited below the list, because it needs the full width. */
import { ListOrdered, Plus } from "lucide-react";
import type { ReactNode } from "react";
import { EmptyState } from "../../../records/page-states.tsx";
import { SecondaryButton } from "../../../ui/button.tsx";
import { newStep } from "../draft.ts";
import { useEditor } from "../use-editor.ts";
import { channelOfStep } from "./open-message.ts";
import { StepRow } from "./step.tsx";

interface StepsProps {
  openStep: string | null;
  onOpen: (id: string | null) => void;
  /** Shown instead of the message of the first step. */
  variants: ReactNode;
}

export function Steps({ openStep, onOpen, variants }: StepsProps) {
  const { campaign, draft, edit, editable } = useEditor();
  const { steps, test } = draft;
  function add() {
    const step = newStep(campaign.channel);
    edit((old) => ({ ...old, steps: [...old.steps, step] }));
    onOpen(step.id);
  }
  if (steps.length === 0) {
    return (
      <EmptyState
        className="mx-0! mt-0!"
        icon={ListOrdered}
        title="No drip steps yet"
        hint="A drip campaign sends multiple messages over time. Step 1 fires on enrollment; later steps wait for their delay (and optionally skip if the recipient already replied / opened / clicked)."
        actionLabel={editable ? "Add first step" : undefined}
        onAction={add}
      />
    );
  }
  return (
    <div>
      <ol aria-label="Steps" className="overflow-clip rounded-lg border border-line">
        {steps.map((step, index) => (
          <StepRow
            key={step.id}
            step={step}
            index={index}
            isLast={index === steps.length - 1}
            previousChannel={channelOfStep(steps[index - 1], campaign)}
            isOpen={step.id === openStep}
            onToggle={() => onOpen(step.id === openStep ? null : step.id)}
            hasVersions={index === 0 && test.enabled}
            variants={variants}
          />
        ))}
      </ol>
      {editable && (
        <SecondaryButton icon={Plus} onClick={add} className="mt-3">
          Add step
        </SecondaryButton>
      )}
    </div>
  );
}
