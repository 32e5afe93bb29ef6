/**
 * Runs steps that need another server, such as webhooks, in a job of their own, so that a slow server doesn't delay
 * other steps.
 */
import type { JobHandler } from "../core/jobs/jobs.ts";
import { nextStep } from "./next-step.ts";
import {
  actorOf,
  failureOf,
  findActiveRun,
  finishStep,
  interruptionHandlers,
  type RunPayload,
} from "./running.ts";
import { continueRun, postponeStep } from "./runs.ts";
import { stepContext } from "./steps/context.ts";
import { isOutside, OUTSIDE_ACTIONS } from "./steps/index.ts";

export const outsideStepJob: JobHandler<RunPayload> = {
  async run({ service, account, handOver, job, payload }) {
    const { id, tries = 0 } = payload;
    const active = findActiveRun(account, id);
    if (!active) return;
    const { run, workflow } = active;
    const step = nextStep(workflow.steps, run);
    // The workflow may have been changed or switched off while this job waited.
    const isStillDue = workflow.is_active && run.status === "running";
    if (!step || !isOutside(step.type) || !isStillDue) {
      return (tx) => continueRun(tx, id, job.due_at, tries);
    }
    const doStep = OUTSIDE_ACTIONS[step.type];
    const context = { ...stepContext(account, run, step), by: actorOf(workflow) };
    let outcome: Awaited<ReturnType<typeof doStep>>;
    try {
      outcome = await doStep({ ...context, service, account, handOver, job, tries });
    } catch (error) {
      outcome = failureOf(error, job);
    }
    return (tx) => {
      const now = findActiveRun(tx, id);
      if (!now) return;
      if ("until" in outcome) postponeStep(tx, now.run, outcome);
      else if (!finishStep(tx, now, step, outcome)) continueRun(tx, id, job.due_at);
    };
  },
  ...interruptionHandlers,
};
