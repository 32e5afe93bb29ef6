/**
 * Workflows: what starts them, their steps, and the limits of what they send.
 *
 * Workflows hear an event only where one of them waits for it. Each step acts in one transaction with how far its run
 * has come, so that it happens once. A run stays in its wait until the message after it may go (`waits.ts`). Runs and
 * posts carry their causes along: what would start itself again stops, also between two accounts. Whatever posts to an
 * address that a user has chosen goes through `providers/webhooks.ts`. What page and service both know of steps,
 * conditions, variables and posted bodies stands in `domain/workflows/`.
 */
import type { Area } from "../ground/area.ts";
import { askJob } from "./asking.ts";
import { joiningMerged, lookingAgain } from "./following.ts";
import { workflowRoutes } from "./routes.ts";
import { runJob } from "./running.ts";
import { fireEachJob, fireJob } from "./schedule.ts";
import { workflowSteps, workflowTables } from "./schema.ts";
import { startingByEvents } from "./starting.ts";
import { postJob } from "./steps/posting.ts";

export const workflows: Area = {
  steps: workflowSteps,
  tables: workflowTables,
  jobs: {
    "workflows.run": runJob,
    "workflows.ask": askJob,
    "workflows.post": postJob,
    "workflows.fire": fireJob,
    "workflows.fire-each": fireEachJob,
  },
  listeners: {
    "workflows.start": startingByEvents,
    "workflows.look": lookingAgain,
    "workflows.join": joiningMerged,
  },
  routes: workflowRoutes,
};
