/** The endpoints of deals. Those of stages, pipelines and contact statuses have files of their own. */
import type { DealDetailReply, DealReply } from "../../domain/api/deals.ts";
import type { App, Area } from "../core/area.ts";
import { readBody } from "../core/http/read.ts";
import { recycleRoutes } from "../core/records/routes.ts";
import { customFieldValuesOf } from "../tags/custom-values.ts";
import { createDeal, dealKind, loadDeal, placeRestoredDeals, updateDeal } from "./deals.ts";
import { dealPatch, newDeal } from "./fields.ts";
import { dealMigrations, dealTables } from "./schema.ts";
import { stageRoutes } from "./stage-routes.ts";
import { seedPipeline } from "./stages.ts";
import { seedStatuses, statusRoutes } from "./statuses.ts";

export const deals: Area = {
  migrations: dealMigrations,
  tables: dealTables,
  seed: (account) =>
    account.write((tx) => {
      seedPipeline(tx);
      seedStatuses(tx);
    }),
  routes(app) {
    dealRoutes(app);
    stageRoutes(app);
    statusRoutes(app);
  },
};

function dealRoutes(app: App): void {
  recycleRoutes(app, dealKind, {
    name: "title",
    detail: "NULL",
    restored: placeRestoredDeals,
  });

  app.post("/deals", async (c) => {
    const fields = await readBody(c, newDeal);
    const { account } = c.var;
    const { id } = account.write((tx) => createDeal(tx, fields));
    return c.json({ deal: loadDeal(account, id) } satisfies DealReply, 201);
  });

  app.get("/deals/:id", (c) => {
    const { account } = c.var;
    const id = c.req.param("id");
    const deal = { ...loadDeal(account, id), custom_fields: customFieldValuesOf(account, id) };
    return c.json({ deal } satisfies DealDetailReply);
  });

  app.patch("/deals/:id", async (c) => {
    const { before, ...patch } = await readBody(c, dealPatch);
    const { account } = c.var;
    const { id } = account.write((tx) => updateDeal(tx, c.req.param("id"), patch, before));
    return c.json({ deal: loadDeal(account, id) } satisfies DealReply);
  });
}
