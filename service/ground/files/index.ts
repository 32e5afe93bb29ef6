/** The files of records. Other areas keep theirs with `storeFile` (`store.ts`). */
import type { Area } from "../area.ts";
import { recordFileRoutes } from "./record-files.ts";
import { fileSteps, fileTables } from "./schema.ts";

export const files: Area = {
  steps: fileSteps,
  tables: fileTables,
  routes: recordFileRoutes,
};
