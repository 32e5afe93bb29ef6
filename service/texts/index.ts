/** Texts: sending, receiving, who wants none, and the templates of all messages. */
import type { Area } from "../area.ts";
import { textSteps, textTables } from "./schema.ts";
import { templateRoutes } from "./templates.ts";

export const texts: Area = {
  steps: textSteps,
  tables: textTables,
  routes(app) {
    templateRoutes(app);
  },
};
