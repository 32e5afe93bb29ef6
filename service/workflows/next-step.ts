/** Finds the next step of a run, whose workflow may have changed since the last one. */
import type { StepResult, WorkflowStep } from "../../domain/api/workflows.ts";

export const ARMS = ["then", "else"] as const;
type Arm = (typeof ARMS)[number];

/** Returns the `after_step` of a run that has entered an arm of a branch. */
export const intoArm = ({ id }: WorkflowStep, arm: Arm): string => `${id}/${arm}`;

interface Progress {
  after_step: string | null;
  results: Pick<StepResult, "id" | "status">[];
}

/**
 * Skips steps that are done already, because users may have reordered them. Returns null at the end, and undefined if
 * the last step was deleted.
 */
export function nextStep(
  steps: WorkflowStep[],
  { after_step, results }: Progress,
): WorkflowStep | null | undefined {
  const isDone = (step: WorkflowStep) =>
    results.some(({ id, status }) => id === step.id && status !== "paused");
  let next = stepAfter(steps, after_step);
  while (next && isDone(next)) next = stepAfter(steps, next.id ?? null);
  return next;
}

function stepAfter(
  steps: WorkflowStep[],
  id: string | null,
  outer: WorkflowStep | null = null,
): WorkflowStep | null | undefined {
  if (id === null) return steps[0] ?? outer;
  for (const [index, step] of steps.entries()) {
    const next = steps[index + 1] ?? outer;
    if (step.id === id) return next;
    for (const arm of ARMS) {
      const inner = step.config[arm] ?? [];
      const found = stepAfter(inner, id === intoArm(step, arm) ? null : id, next);
      if (found !== undefined) return found;
    }
  }
  return undefined;
}
