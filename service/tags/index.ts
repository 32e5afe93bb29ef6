/** Tags, custom fields, saved views and the activity log. */
import type { Area } from "../core/area.ts";
import { activityRoutes } from "./activity.ts";
import { customFieldRoutes } from "./custom-fields.ts";
import { savedViewRoutes, seedViews } from "./saved-views.ts";
import { tagMigrations, tagTables } from "./schema.ts";
import { tagRoutes } from "./tags.ts";

export const tags: Area = {
  migrations: tagMigrations,
  tables: tagTables,
  seed: (account) => account.write(seedViews),
  routes(app) {
    tagRoutes(app);
    customFieldRoutes(app);
    savedViewRoutes(app);
    activityRoutes(app);
  },
};
