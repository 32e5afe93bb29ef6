import type { StepConfig, WorkflowStep } from "../../../domain/api/workflows.ts";

/** Tells the steps that run before one. Only an open menu asks, so that a key pressed in one step draws no other. */
export type PriorSteps = () => readonly WorkflowStep[];

export interface StepFormProps {
  step: WorkflowStep;
  /** Changes only what is given. */
  onConfig: (changes: Partial<StepConfig>) => void;
  priorSteps: PriorSteps;
  /** It stands in a branch. */
  isNested?: boolean;
}
