/** The files of records and the photos of contacts. Other areas keep theirs with `storeFile` (`store.ts`). */
import type { Area } from "../area.ts";
import { contactPhotoRoutes } from "./contact-photos.ts";
import { recordFileRoutes } from "./record-files.ts";
import { fileSteps, fileTables } from "./schema.ts";

export const files: Area = {
  steps: fileSteps,
  tables: fileTables,
  routes(app) {
    recordFileRoutes(app);
    contactPhotoRoutes(app);
  },
};
