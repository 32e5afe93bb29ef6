/** Where a run stands in the steps of its workflow, which may have been changed since. */
import type { StepResult, WorkflowStep } from "../../domain/api/workflows.ts";

export const ARMS = ["then", "else"] as const;
type Arm = (typeof ARMS)[number];

/** How it is noted that a run went into an arm of a branch. */
export const intoArm = ({ id }: WorkflowStep, arm: Arm): string => `${id}/${arm}`;

interface Place {
  after_step: string | null;
  results: Pick<StepResult, "id" | "status">[];
}

/** What a run takes next. The steps may have changed places since, and it takes none twice. */
export function nextFor(
  steps: WorkflowStep[],
  { after_step, results }: Place,
): WorkflowStep | null | undefined {
  const isDone = (step: WorkflowStep) =>
    results.some(({ id, status }) => id === step.id && status !== "paused");
  let next = stepAfter(steps, after_step);
  while (next && isDone(next)) next = stepAfter(steps, next.id ?? null);
  return next;
}

/** What comes after the step of that id; null at the end, undefined where the step is gone. */
function stepAfter(
  steps: WorkflowStep[],
  id: string | null,
  outer: WorkflowStep | null = null,
): WorkflowStep | null | undefined {
  if (id === null) return steps[0] ?? outer;
  for (const [at, step] of steps.entries()) {
    const next = steps[at + 1] ?? outer;
    if (step.id === id) return next;
    for (const arm of ARMS) {
      const inner = step.config[arm] ?? [];
      const found = stepAfter(inner, id === intoArm(step, arm) ? null : id, next);
      if (found !== undefined) return found;
    }
  }
  return undefined;
}
