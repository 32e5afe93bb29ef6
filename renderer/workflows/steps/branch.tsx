import { ArrowDown, ArrowUp, Plus, Trash2 } from "lucide-react";
import { type ComponentType, useState } from "react";
import type { WorkflowStep } from "../../../domain/api/workflows.ts";
import { IconButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { IconTile } from "../../ui/icon.tsx";
import { ConditionGroupEditor } from "../editor/conditions.tsx";
import { useEditorContext } from "../editor/editor-context.ts";
import { FoldButton } from "../fold-button.tsx";
import { ActionPickerModal } from "./action-picker.tsx";
import type { StepFormProps } from "./form-props.ts";
import { stepKind } from "./kinds.tsx";
import { missingWithin, newStep, summaryOf, withChanged } from "./steps.ts";
import { TypeSelect } from "./type-select.tsx";
import { useFocusOn } from "./use-focus-on.ts";

interface BranchEditorProps extends StepFormProps {
  /** The form of the steps inside. It is passed in, because it can contain branches again. */
  Form: ComponentType<StepFormProps>;
}

const ARMS = [
  { arm: "then", title: "Then — run these steps", tone: "text-success" },
  { arm: "else", title: "Otherwise — run these steps", tone: "text-second" },
] as const;

export function BranchEditor({ step, onConfig, priorSteps, isNested, Form }: BranchEditorProps) {
  return (
    <div className={isNested ? undefined : "-mx-3.5 -mb-3.5"}>
      <div className={classes("pb-3", !isNested && "px-3.5")}>
        <ConditionGroupEditor
          title="If…"
          group={step.config.condition}
          onChange={(condition) => onConfig({ condition })}
          none='Add at least one condition. Empty conditions always match → the "then" path will always run.'
        />
      </div>
      <div className={classes("grid border-line border-t", !isNested && "lg:grid-cols-2")}>
        {ARMS.map(({ arm, ...look }) => (
          <BranchStepList
            key={arm}
            {...look}
            steps={step.config[arm] ?? []}
            onChange={(steps) => onConfig({ [arm]: steps })}
            priorSteps={priorSteps}
            isNested={isNested}
            Form={Form}
          />
        ))}
      </div>
    </div>
  );
}

interface BranchStepListProps extends Pick<BranchEditorProps, "priorSteps" | "isNested" | "Form"> {
  title: string;
  tone: string;
  steps: readonly WorkflowStep[];
  onChange: (steps: WorkflowStep[]) => void;
}

function BranchStepList(props: BranchStepListProps) {
  const { title, tone, steps, onChange, priorSteps, isNested, Form } = props;
  const [isPicking, setPicking] = useState(false);
  const focusOn = useFocusOn();
  function move(at: number, by: 1 | -1) {
    const moved = [...steps];
    moved.splice(at + by, 0, ...moved.splice(at, 1));
    onChange(moved);
  }
  return (
    <section
      aria-label={title}
      className={classes(
        "min-w-0 py-3 not-first:border-line not-first:border-t",
        isNested ? "pl-3.5" : "px-3.5 lg:not-first:border-t-0 lg:not-first:border-l",
      )}
    >
      <h4 className={classes("mb-1 font-semibold text-small", tone)}>{title}</h4>
      {steps.length === 0 && <p className="py-1 text-muted">No steps — this branch is a no-op.</p>}
      <ol>
        {steps.map((step, at) => (
          <BranchStepRow
            key={step.id ?? at}
            step={step}
            index={at}
            count={steps.length}
            priorSteps={() => [...priorSteps(), ...steps.slice(0, at)]}
            Form={Form}
            onChange={(changes) => onChange(withChanged(steps, at, changes))}
            onMove={(by) => move(at, by)}
            onRemove={() => onChange(steps.filter((_, i) => i !== at))}
          />
        ))}
      </ol>
      <button
        type="button"
        onClick={() => setPicking(true)}
        className="flex h-10 items-center gap-2 rounded-md font-medium hover:underline"
      >
        <span className="flex size-6 items-center justify-center text-second">
          <Plus size={14} />
        </span>
        Add action
      </button>
      {isPicking && (
        <ActionPickerModal
          onClose={() => setPicking(false)}
          onPick={(type) => {
            const step = newStep(type, true);
            onChange([...steps, step]);
            focusOn(step.id);
            setPicking(false);
          }}
        />
      )}
    </section>
  );
}

interface BranchStepRowProps extends Pick<BranchEditorProps, "priorSteps" | "Form"> {
  step: WorkflowStep;
  index: number;
  count: number;
  onChange: (changes: Partial<WorkflowStep>) => void;
  onMove: (by: 1 | -1) => void;
  onRemove: () => void;
}

function BranchStepRow(props: BranchStepRowProps) {
  const { step, index, count, priorSteps, Form, onChange, onMove, onRemove } = props;
  // A new step starts open, because it has no settings yet.
  const [isOpen, setOpen] = useState(() => !summaryOf(step));
  const { label, tile } = stepKind(step.type);
  const { showsMissing } = useEditorContext();
  const isMissing = showsMissing && missingWithin(step) !== undefined;
  return (
    <li className="group">
      <div className="flex h-10 items-center">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-md text-left"
        >
          <IconTile {...tile} />
          <span
            className={classes(
              "min-w-0 flex-1 truncate",
              isOpen && "font-semibold",
              isMissing && "text-danger",
            )}
          >
            {summaryOf(step) || label}
          </span>
        </button>
        <span className="hidden shrink-0 group-focus-within:flex group-hover:flex pointer-coarse:flex">
          <IconButton
            icon={ArrowUp}
            label="Move up"
            size={28}
            disabled={index === 0}
            onClick={() => onMove(-1)}
          />
          <IconButton
            icon={ArrowDown}
            label="Move down"
            size={28}
            disabled={index === count - 1}
            onClick={() => onMove(1)}
          />
          <IconButton icon={Trash2} label="Remove" size={28} onClick={onRemove} />
        </span>
        <FoldButton isOpen={isOpen} onToggle={() => setOpen(!isOpen)} />
      </div>
      {isOpen && (
        <div className="flex flex-col gap-2.5 pb-3">
          <TypeSelect step={step} isNested onChange={onChange} />
          <div id={step.id}>
            <Form
              step={step}
              isNested
              priorSteps={priorSteps}
              onConfig={(changes) => onChange({ config: { ...step.config, ...changes } })}
            />
          </div>
        </div>
      )}
    </li>
  );
}
