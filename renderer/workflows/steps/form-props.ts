import type { StepConfig, WorkflowStep } from "../../../domain/api/workflows.ts";

/**
 * Returns the steps before a certain one. Only an open menu calls it, so that typing in one step doesn't draw the
 * others again.
 */
export type PriorSteps = () => readonly WorkflowStep[];

export interface StepFormProps {
  step: WorkflowStep;
  onConfig: (changes: Partial<StepConfig>) => void;
  priorSteps: PriorSteps;
  isNested?: boolean;
}
