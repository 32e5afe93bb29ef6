/** Workflows: what starts them, their steps, and the limits of what they send. */
import type { Area } from "../area.ts";
import { workflowRoutes } from "./routes.ts";
import { runJob } from "./running.ts";
import { fireEachJob, fireJob } from "./schedule.ts";
import { workflowSteps, workflowTables } from "./schema.ts";
import { startingByEvents } from "./starting.ts";

export const workflows: Area = {
  steps: workflowSteps,
  tables: workflowTables,
  jobs: {
    "workflows.run": runJob,
    "workflows.fire": fireJob,
    "workflows.fire-each": fireEachJob,
  },
  listeners: { "workflows.start": startingByEvents },
  routes: workflowRoutes,
};
