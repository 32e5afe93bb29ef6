/** The account as a whole: backup, restore and reset. */
import type { Area } from "../ground/area.ts";
import { backupRoutes } from "./backup-routes.ts";
import { dataSteps } from "./schema.ts";
import { snapshotJobs } from "./snapshot.ts";

export const data: Area = {
  steps: dataSteps,
  jobs: snapshotJobs,
  routes(app, service) {
    backupRoutes(app, service);
  },
};
