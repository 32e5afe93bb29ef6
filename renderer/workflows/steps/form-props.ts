import type { StepConfig, WorkflowStep } from "../../../domain/api/workflows.ts";

export interface StepFormProps {
  step: WorkflowStep;
  /** Changes only what is given. */
  onConfig: (changes: Partial<StepConfig>) => void;
  /** Those that run before it. */
  priorSteps: readonly WorkflowStep[];
  /** It stands in a branch. */
  isNested?: boolean;
}
