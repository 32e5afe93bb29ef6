/** A step at the top level: a summary in one line, and its form below. */
import { useSortable } from "@dnd-kit/sortable";
import { GripVertical, Plus, Trash2 } from "lucide-react";
import { memo, type ReactNode, useState } from "react";
import type { WorkflowStep } from "../../../domain/api/workflows.ts";
import { IconButton } from "../../ui/button.tsx";
import { classes } from "../../ui/classes.ts";
import { IconTile } from "../../ui/icon.tsx";
import { SelectInput } from "../../ui/input.tsx";
import { useEditorContext } from "../editor/editor-context.ts";
import { FoldButton } from "../fold-button.tsx";
import { StepConfigForm } from "./config-form.tsx";
import type { PriorSteps } from "./form-props.ts";
import { stepKind } from "./kinds.tsx";
import { type EditSteps, missingWithin, summaryOf, withChanged } from "./steps.ts";
import { TypeSelect } from "./type-select.tsx";

interface StepCardProps {
  id: string;
  startsFolded: boolean;
  step: WorkflowStep;
  index: number;
  isLast: boolean;
  allSteps: PriorSteps;
  edit: EditSteps;
  onAddAt: (index: number) => void;
}

/** Drawn again only when this step has changed. */
export const StepCard = memo(function StepCard(props: StepCardProps) {
  const { id, step, index, isLast, allSteps, edit, onAddAt } = props;
  const onChange = (changes: Partial<WorkflowStep>) =>
    edit((old) => withChanged(old, index, changes));
  const { setNodeRef, setActivatorNodeRef, listeners, attributes, ...drag } = useSortable({ id });
  const { transform, transition, isDragging } = drag;
  const [isOpen, setOpen] = useState(!props.startsFolded);
  return (
    <li
      ref={setNodeRef}
      style={{ transform: transform ? `translateY(${transform.y}px)` : undefined, transition }}
      className={classes("group/step relative", !isLast && "pb-4", isDragging && "opacity-40")}
    >
      <div className="rounded-lg border border-line bg-sheet">
        <StepHead step={step} index={index} isOpen={isOpen}>
          <span className="flex opacity-0 focus-within:opacity-100 group-hover/step:opacity-100 pointer-coarse:opacity-100">
            <IconButton
              ref={setActivatorNodeRef}
              {...attributes}
              {...listeners}
              icon={GripVertical}
              label="Drag to reorder"
              size={28}
              className="cursor-grab touch-none"
            />
            <IconButton
              icon={Trash2}
              label="Remove step"
              size={28}
              onClick={() => edit((old) => old.toSpliced(index, 1))}
            />
          </span>
          <FoldButton isOpen={isOpen} onToggle={() => setOpen(!isOpen)} />
        </StepHead>
        {isOpen && (
          <div id={id} className="mx-3.5 border-line border-t py-3.5">
            <StepConfigForm
              step={step}
              priorSteps={() => allSteps().slice(0, index)}
              onConfig={(changes) => onChange({ config: { ...step.config, ...changes } })}
            />
          </div>
        )}
        {isOpen && <Footer step={step} onChange={onChange} />}
      </div>
      {!isLast && <InsertPoint onClick={() => onAddAt(index + 1)} />}
    </li>
  );
});

interface StepHeadProps {
  step: WorkflowStep;
  index: number;
  isOpen?: boolean;
  children?: ReactNode;
}

export function StepHead({ step, index, isOpen, children }: StepHeadProps) {
  const { showsMissing } = useEditorContext();
  const { label, summary, tile } = stepKind(step.type);
  const missing = showsMissing && !isOpen && missingWithin(step);
  return (
    <div className="flex h-12 items-center gap-3 pr-2.5 pl-3.5">
      <IconTile size={32} {...tile} />
      <div className="min-w-0 flex-1">
        <p className="flex gap-3 text-muted text-small">
          <span className="shrink-0">
            Step {index + 1} · {label}
          </span>
          {isOpen && <span className="truncate max-md:hidden">{summary}</span>}
          {missing && <span className="truncate text-danger">{missing}</span>}
        </p>
        <p className="truncate font-semibold">{summaryOf(step) || (isOpen ? label : summary)}</p>
      </div>
      {children}
    </div>
  );
}

interface FooterProps {
  step: WorkflowStep;
  onChange: (changes: Partial<WorkflowStep>) => void;
}

const Footer = ({ step, onChange }: FooterProps) => (
  <div className="flex flex-wrap items-center gap-x-6 gap-y-2 border-line border-t px-3.5 py-2.5">
    <TypeSelect step={step} onChange={onChange} />
    {/* biome-ignore lint/a11y/noLabelWithoutControl: the select inside is the control */}
    <label className="flex min-w-0 flex-1 items-center gap-2">
      <span className="shrink-0 text-second text-small">On error:</span>
      <SelectInput
        value={step.on_error ?? "abort"}
        onChange={({ target }) => onChange({ on_error: target.value as "abort" | "continue" })}
        className="h-7!"
      >
        <option value="abort">Stop workflow</option>
        <option value="continue">Continue to next step</option>
      </SelectInput>
    </label>
  </div>
);

const InsertPoint = ({ onClick }: { onClick: () => void }) => (
  <div className="absolute bottom-0 left-[30px] h-4 w-px bg-edge">
    <button
      type="button"
      aria-label="Insert step here"
      title="Insert step here"
      onClick={onClick}
      className="absolute top-1/2 left-1/2 z-1 flex size-5 -translate-1/2 items-center justify-center rounded-full border border-edge-strong bg-sheet text-second opacity-0 transition-opacity hover:border-ink hover:text-ink hover:opacity-100 focus-visible:opacity-100 group-hover/step:opacity-100 pointer-coarse:opacity-100"
    >
      <Plus size={12} />
    </button>
  </div>
);
