import type { ActionType, StepConfig, WorkflowStep } from "../../../domain/api/workflows.ts";
import { missingSetting } from "../../../domain/workflows/actions.ts";
import { stepNumberLabel } from "../../../domain/workflows/variables.ts";
import { stepKind } from "./kinds.tsx";

/** A wait inside a branch begins with 0 seconds, because it can't be long. */
export function newConfig(type: ActionType, isNested = false): StepConfig {
  if (type === "branch") return { condition: { all: [] } };
  return type === "delay" && !isNested ? { delay_seconds: 3_600 } : {};
}

export const newStep = (type: ActionType, isNested = false): WorkflowStep => ({
  id: `s_${crypto.randomUUID().slice(0, 8)}`,
  type,
  config: newConfig(type, isNested),
});

/** Returns what the step lacks, or what the first incomplete step inside it lacks. */
export function missingWithin(step: WorkflowStep): string | undefined {
  const { then = [], else: otherwise = [] } = step.config;
  const within = step.type === "branch" ? [...then, ...otherwise] : [];
  return missingSetting(step) ?? within.map(missingWithin).find(Boolean);
}

export type EditSteps = (
  change: (steps: readonly WorkflowStep[]) => readonly WorkflowStep[],
) => void;

export const withChanged = (
  steps: readonly WorkflowStep[],
  at: number,
  changes: Partial<WorkflowStep>,
): WorkflowStep[] => steps.map((step, i) => (i === at ? { ...step, ...changes } : step));

/** Names a step in the menu of variables, such as "Create task — Call back". */
export function stepLabel({ type, config }: WorkflowStep, index: number): string {
  const { label } = stepKind(type);
  const name =
    config.title || config.subject || config.tag_name || String(config.body ?? "").slice(0, 30);
  return name ? `${label} — ${name}` : `${label} (step ${index + 1})`;
}

/** Returns the id by which later steps read the output of this step. */
export const referenceOf = ({ id }: WorkflowStep, index: number): string =>
  id || stepNumberLabel(index);

/** Returns an empty text as long as the step has no settings. */
export const summaryOf = ({ type, config }: WorkflowStep): string =>
  stepKind(type).inWords(config) || "";
