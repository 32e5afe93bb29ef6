/** Serves the files of contacts, companies and deals. Other areas store their files with `storeFile` (`store.ts`). */
import type { Area } from "../area.ts";
import { recordFileRoutes } from "./record-files.ts";
import { fileMigrations, fileTables } from "./schema.ts";

export const files: Area = {
  migrations: fileMigrations,
  tables: fileTables,
  routes: recordFileRoutes,
};
