import { Plus } from "lucide-react";
import { useRef, useState } from "react";
import type { ActionType, WorkflowStep } from "../../../domain/api/workflows.ts";
import { SecondaryButton } from "../../ui/button.tsx";
import { Sortable } from "../../ui/sortable.tsx";
import { ActionPickerModal } from "./action-picker.tsx";
import { StepCard, StepHead } from "./card.tsx";
import { type EditSteps, newStep, referenceOf } from "./steps.ts";
import { useFocusOn } from "./use-focus-on.ts";

interface StepListProps {
  /** The steps of a stored workflow start folded. */
  isStored: boolean;
  steps: readonly WorkflowStep[];
  /** Must always be the same function. Otherwise each change would draw all steps again. */
  edit: EditSteps;
}

export function WorkflowStepList({ isStored, steps, edit }: StepListProps) {
  const [insertIndex, setInsertIndex] = useState<number | null>(null);
  const latest = useRef(steps);
  latest.current = steps;
  const [currentSteps] = useState(() => () => latest.current);
  const ids = steps.map(referenceOf);
  const [foldedIds] = useState(() => new Set(isStored ? ids : []));
  const focusOn = useFocusOn();
  function insert(type: ActionType) {
    const step = newStep(type);
    edit((old) => old.toSpliced(insertIndex ?? old.length, 0, step));
    focusOn(step.id);
    setInsertIndex(null);
  }
  return (
    <div>
      {steps.length === 0 && (
        <p className="mb-4 flex h-24 items-center justify-center rounded-lg border border-edge border-dashed px-4 text-center text-second">
          <span>
            No steps yet — click <strong>Add action</strong> below to wire your first action.
          </span>
        </p>
      )}
      <Sortable
        ids={ids}
        noun="step"
        onReorder={(order) =>
          edit((old) =>
            order.flatMap((id) => old.filter((step, at) => referenceOf(step, at) === id)),
          )
        }
        renderDragged={(id) => {
          const at = ids.indexOf(id);
          const step = steps[at];
          return (
            step && (
              <div className="rounded-lg bg-float shadow-float">
                <StepHead step={step} index={at} />
              </div>
            )
          );
        }}
      >
        <ol aria-label="Steps">
          {steps.map((step, at) => (
            <StepCard
              key={ids[at]}
              id={ids[at] as string}
              startsFolded={foldedIds.has(ids[at] as string)}
              step={step}
              index={at}
              isLast={at === steps.length - 1}
              allSteps={currentSteps}
              edit={edit}
              onAddAt={setInsertIndex}
            />
          ))}
        </ol>
      </Sortable>
      <SecondaryButton icon={Plus} onClick={() => setInsertIndex(steps.length)} className="mt-4">
        Add action
      </SecondaryButton>
      {insertIndex !== null && (
        <ActionPickerModal onPick={insert} onClose={() => setInsertIndex(null)} />
      )}
    </div>
  );
}
