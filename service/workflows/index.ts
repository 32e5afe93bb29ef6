/**
 * Workflows: their triggers, steps and sending limits.
 *
 * Each step saves its changes and the progress of its run in one transaction, so that no step is done twice. Runs and
 * webhooks pass their causes on, so that no workflow starts itself again, not even through another account. Rules that
 * the window and the service share are in `domain/workflows/`.
 */
import type { Area } from "../core/area.ts";
import { outsideStepJob } from "./outside-step-job.ts";
import { workflowRoutes } from "./routes.ts";
import { runJob } from "./running.ts";
import { fireJob, startRunsJob } from "./schedule.ts";
import { workflowMigrations, workflowTables } from "./schema.ts";
import { onTriggerEvent } from "./starting.ts";
import { postJob } from "./steps/webhook-retries.ts";
import { onContactMerged, onRecordChanged } from "./waiting-runs.ts";

export const workflows: Area = {
  migrations: workflowMigrations,
  tables: workflowTables,
  jobs: {
    "workflows.run": runJob,
    "workflows.ask": outsideStepJob,
    "workflows.post": postJob,
    "workflows.fire": fireJob,
    "workflows.fire-each": startRunsJob,
  },
  listeners: {
    "workflows.start": onTriggerEvent,
    "workflows.look": onRecordChanged,
    "workflows.join": onContactMerged,
  },
  routes: workflowRoutes,
};
