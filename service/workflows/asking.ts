/**
 * Steps that others carry out, such as a webhook. They run as jobs of their own kind: however long an address takes to
 * answer, all other steps go on.
 */
import type { JobHandler } from "../ground/jobs/jobs.ts";
import { nextFor } from "./place.ts";
import { actorOf, endings, failureOf, type Payload, settle, standing } from "./running.ts";
import { goOn, postpone } from "./runs.ts";
import { actingFor } from "./steps/acting.ts";
import { ACTS_OUTSIDE, isOutside } from "./steps/index.ts";

export const askJob: JobHandler<Payload> = {
  async run({ service, account, handOver, job, payload }) {
    const { id, tries = 0 } = payload;
    const there = standing(account, id);
    if (!there) return;
    const { run, workflow } = there;
    const step = nextFor(workflow.steps, run);
    // The workflow may have been changed or switched off while this waited for its turn.
    const isStillDue = workflow.is_active && run.status === "running";
    if (!step || !isOutside(step.type) || !isStillDue) {
      return (tx) => goOn(tx, id, job.due_at, tries);
    }
    const ask = ACTS_OUTSIDE[step.type];
    const acting = { ...actingFor(account, run, step), by: actorOf(workflow) };
    let told: Awaited<ReturnType<typeof ask>>;
    try {
      told = await ask({ ...acting, service, account, handOver, job, tries });
    } catch (error) {
      told = failureOf(error, job);
    }
    return (tx) => {
      // It may have been deleted, and the workflow changed.
      const now = standing(tx, id);
      if (!now) return;
      if ("until" in told) postpone(tx, now.run, told);
      else if (!settle(tx, now, step, told)) goOn(tx, id, job.due_at);
    };
  },
  ...endings,
};
