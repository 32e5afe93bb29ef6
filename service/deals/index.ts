/** The endpoints of deals; those of stages, pipelines and contact statuses stand beside it. */
import { z } from "zod";
import type { DealDetailReply, DealReply } from "../../domain/api/deals.ts";
import type { App, Area } from "../area.ts";
import { line, name, prose, readBody, text } from "../http/read.ts";
import { recycleRoutes } from "../records/routes.ts";
import type { Account } from "../store/account.ts";
import { customFieldValuesOf, fieldValues } from "../tags/custom-fields.ts";
import { tagsOf } from "../tags/tags.ts";
import { createDeal, dealById, dealKind, placeRestoredDeals, updateDeal } from "./deals.ts";
import { dealSteps, dealTables } from "./schema.ts";
import { stageRoutes } from "./stage-routes.ts";
import { seedPipeline } from "./stages.ts";
import { seedStatuses, statusRoutes } from "./statuses.ts";

export const deals: Area = {
  steps: dealSteps,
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

const id = text(100).nullish();
const newDeal = z.object({
  title: name(500),
  value_cents: z.number().int().min(0).max(Number.MAX_SAFE_INTEGER).optional(),
  stage_id: id,
  position: z.number().int().min(0).optional(),
  contact_id: id,
  company_id: id,
  close_date: line(40).refine(isDay, "is not a date such as 2027-03-08"),
  notes: prose(200_000),
  lost_reason: prose(2_000),
  custom_fields: fieldValues.optional(),
});

/** A time counts too: its day stands first. */
function isDay(value: string | null | undefined): boolean {
  return !value || z.iso.date().safeParse(value.slice(0, 10)).success;
}

function dealRoutes(app: App): void {
  recycleRoutes(app, dealKind, {
    name: "title",
    detail: "NULL",
    restored: placeRestoredDeals,
  });

  app.post("/deals", async (c) => {
    const fields = await readBody(c, newDeal);
    const deal = c.var.account.write((tx) => createDeal(tx, fields));
    return c.json({ deal } satisfies DealReply, 201);
  });

  app.get("/deals/:id", (c) =>
    c.json({ deal: dealDetail(c.var.account, c.req.param("id")) } satisfies DealDetailReply),
  );

  app.patch("/deals/:id", async (c) => {
    const patch = await readBody(c, newDeal.partial());
    const deal = c.var.account.write((tx) => updateDeal(tx, c.req.param("id"), patch));
    return c.json({ deal } satisfies DealReply);
  });
}

function dealDetail(account: Account, dealId: string): DealDetailReply["deal"] {
  const deal = dealById(account, dealId);
  const names = account.get<{
    stage_name: string | null;
    contact_name: string | null;
    company_name: string | null;
  }>(
    `SELECT
       (SELECT name FROM deal_stages WHERE id = d.stage_id AND deleted_at IS NULL) AS stage_name,
       (SELECT trim(first_name || ' ' || coalesce(last_name, '')) FROM contacts
        WHERE id = d.contact_id AND deleted_at IS NULL) AS contact_name,
       (SELECT name FROM companies WHERE id = d.company_id AND deleted_at IS NULL) AS company_name
     FROM deals d WHERE d.id = ?`,
    dealId,
  );
  return {
    stage_name: null,
    contact_name: null,
    company_name: null,
    ...names,
    ...deal,
    tags: tagsOf(account, "deals", dealId),
    custom_fields: customFieldValuesOf(account, dealId),
  };
}
