import type { WorkflowStep } from "../../domain/api/workflows.ts";
import type { Tx } from "../core/store/account.ts";
import { intoArm, nextStep } from "./next-step.ts";
import type { Run } from "./runs.ts";
import { isMet } from "./values.ts";

/** Returns the steps that a run has still to do after the given one. Decides branches by the present values. */
export function* comingSteps(
  tx: Tx,
  run: Run,
  steps: WorkflowStep[],
  after = run.after_step,
): Generator<WorkflowStep> {
  for (;;) {
    const step = nextStep(steps, { ...run, after_step: after });
    if (!step) return;
    if (step.type === "branch") {
      after = intoArm(step, isMet(tx, step.config.condition, run) ? "then" : "else");
    } else {
      yield step;
      after = step.id ?? null;
    }
  }
}
