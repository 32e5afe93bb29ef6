/** Changes the type of a step, which deletes its settings. */
import type { WorkflowStep } from "../../../domain/api/workflows.ts";
import { ACTION_TYPES, type ActionType, actionOf } from "../../../domain/workflows/actions.ts";
import { SelectInput } from "../../ui/input.tsx";
import { newConfig } from "./steps.ts";

interface TypeSelectProps {
  step: WorkflowStep;
  isNested?: boolean;
  onChange: (changes: Pick<WorkflowStep, "type" | "config">) => void;
}

export const TypeSelect = ({ step, isNested, onChange }: TypeSelectProps) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the select inside is the control
  <label className="flex min-w-0 flex-1 items-center gap-2">
    <span className="shrink-0 text-second text-small">Action type:</span>
    <SelectInput
      value={step.type}
      onChange={({ target }) => {
        const type = target.value as ActionType;
        onChange({ type, config: newConfig(type, isNested) });
      }}
      className="h-7!"
    >
      {ACTION_TYPES.map((type) => (
        <option key={type} value={type}>
          {actionOf(type).option ?? actionOf(type).label}
        </option>
      ))}
    </SelectInput>
  </label>
);
