/** The account as a whole: backup, restore and reset. */
import type { Area } from "../core/area.ts";
import { backupRoutes } from "./backup-routes.ts";
import { dataMigrations } from "./schema.ts";
import { snapshotJobs } from "./snapshot.ts";

export const data: Area = {
  migrations: dataMigrations,
  jobs: snapshotJobs,
  routes(app, service) {
    backupRoutes(app, service);
  },
};
