/** The steps in their order, which is changed by dragging. */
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
  /** Its steps are known, and begin folded. */
  isStored: boolean;
  steps: readonly WorkflowStep[];
  /** Always the same function. */
  edit: EditSteps;
}

export function WorkflowStepList({ isStored, steps, edit }: StepListProps) {
  /** Where the picked action will stand. */
  const [place, setPlace] = useState<number | null>(null);
  const latest = useRef(steps);
  latest.current = steps;
  const [current] = useState(() => () => latest.current);
  const ids = steps.map(referenceOf);
  const [known] = useState(() => new Set(isStored ? ids : []));
  const focusOn = useFocusOn();
  function insert(type: ActionType) {
    const step = newStep(type);
    edit((old) => old.toSpliced(place ?? old.length, 0, step));
    focusOn(step.id);
    setPlace(null);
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
          edit((old) => order.flatMap((id) => old.filter((one, at) => referenceOf(one, at) === id)))
        }
        carried={(id) => {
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
              startsFolded={known.has(ids[at] as string)}
              step={step}
              index={at}
              isLast={at === steps.length - 1}
              steps={current}
              edit={edit}
              onAddAt={setPlace}
            />
          ))}
        </ol>
      </Sortable>
      <SecondaryButton icon={Plus} onClick={() => setPlace(steps.length)} className="mt-4">
        Add action
      </SecondaryButton>
      {place !== null && <ActionPickerModal onPick={insert} onClose={() => setPlace(null)} />}
    </div>
  );
}
