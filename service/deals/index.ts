/** The endpoints of deals, their stages and pipelines, and of contact statuses. */
import { z } from "zod";
import type {
  ContactStatusReply,
  DealDetailReply,
  DealReply,
  DealStageReply,
  PipelineReply,
  PipelinesReply,
} from "../../domain/api/deals.ts";
import { tradeOf } from "../../domain/trades.ts";
import type { App, Area } from "../area.ts";
import { readBody, text } from "../http/read.ts";
import { recycleRoutes } from "../records/routes.ts";
import { type Account, update } from "../store/account.ts";
import { customFieldValuesOf } from "../tags/custom-fields.ts";
import { tagsOf } from "../tags/tags.ts";
import { createDeal, dealById, dealKind, placeRestoredDeals, updateDeal } from "./deals.ts";
import { dealAccess, dealSteps } from "./schema.ts";
import {
  createPipeline,
  createStage,
  deletePipeline,
  deleteStage,
  pipelineById,
  pipelines,
  reorderStages,
  seedPipeline,
  updateStage,
} from "./stages.ts";
import {
  applyTradeStatuses,
  contactStatuses,
  createStatus,
  removeStatus,
  reorderStatuses,
  seedStatuses,
  updateStatus,
} from "./statuses.ts";

const name = text(200).trim().min(1, "is missing");
const color = z.string().regex(/^#[0-9a-f]{6}$/i, "is not a colour like #2563EB");
const flag = z.literal([0, 1]);
const id = text(100);
const ids = z.object({ ids: z.array(id).max(1_000) });

export const deals: Area = {
  steps: dealSteps,
  access: dealAccess,
  seed: (account) =>
    account.write((tx) => {
      seedPipeline(tx);
      seedStatuses(tx);
    }),
  routes(app) {
    dealRoutes(app);
    stageRoutes(app);
    pipelineRoutes(app);
    statusRoutes(app);
  },
};

function dealRoutes(app: App): void {
  const fields = z.object({
    title: text(500).optional(),
    value_cents: z.number().int().min(0).max(Number.MAX_SAFE_INTEGER).optional(),
    stage_id: id.nullish(),
    position: z.number().int().min(0).optional(),
    contact_id: id.nullish(),
    company_id: id.nullish(),
    close_date: text(40).nullish(),
    notes: text(200_000).nullish(),
    lost_reason: text(2_000).nullish(),
    custom_fields: z.record(z.string(), text().nullable()).optional(),
  });

  recycleRoutes(app, dealKind, {
    name: "title",
    detail: "NULL",
    restored: placeRestoredDeals,
  });

  app.post("/deals", async (c) => {
    const deal = await readBody(c, fields);
    return c.json(
      { deal: c.var.account.write((tx) => createDeal(tx, deal)) } satisfies DealReply,
      201,
    );
  });

  app.get("/deals/:id", (c) =>
    c.json({ deal: dealDetail(c.var.account, c.req.param("id")) } satisfies DealDetailReply),
  );

  app.patch("/deals/:id", async (c) => {
    const patch = await readBody(c, fields);
    return c.json({
      deal: c.var.account.write((tx) => updateDeal(tx, c.req.param("id"), patch)),
    } satisfies DealReply);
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

function stageRoutes(app: App): void {
  const fields = {
    name: text(200).trim(),
    color,
    is_won: flag,
    is_lost: flag,
    archived: flag,
    probability: z.number().int().min(0).max(100).nullable(),
    rot_days: z.number().int().min(0).max(10_000).nullable(),
  };

  app.post("/deal-stages", async (c) => {
    const stage = await readBody(c, z.object({ ...fields, pipeline_id: id.nullable() }).partial());
    const { pipeline_id, ...rest } = stage;
    return c.json({
      stage: c.var.account.write((tx) =>
        createStage(tx, { ...rest, ...(pipeline_id ? { pipeline_id } : {}) }),
      ),
    } satisfies DealStageReply);
  });

  app.post("/deal-stages/reorder", async (c) => {
    const order = await readBody(c, ids);
    c.var.account.write((tx) => reorderStages(tx, order.ids));
    return c.json({ ok: true });
  });

  app.patch("/deal-stages/:id", async (c) => {
    const patch = await readBody(
      c,
      z.object({ ...fields, name, position: z.number().int().min(0) }).partial(),
    );
    return c.json({
      stage: c.var.account.write((tx) => updateStage(tx, c.req.param("id"), patch)),
    } satisfies DealStageReply);
  });

  app.delete("/deal-stages/:id", (c) => {
    c.var.account.write((tx) => deleteStage(tx, c.req.param("id"), c.req.query("reassign_to")));
    return c.json({ ok: true });
  });
}

function pipelineRoutes(app: App): void {
  app.get("/pipelines", (c) =>
    c.json({ pipelines: pipelines(c.var.account) } satisfies PipelinesReply),
  );

  app.post("/pipelines", async (c) => {
    const { name: title, template } = await readBody(
      c,
      z.object({ name, template: text(100).optional() }),
    );
    return c.json({
      pipeline: c.var.account.write((tx) => createPipeline(tx, title, tradeOf(template).stages)),
    } satisfies PipelineReply);
  });

  app.patch("/pipelines/:id", async (c) => {
    const patch = await readBody(c, z.object({ name }));
    const pipeline = c.var.account.write((tx) => {
      update(tx, "pipelines", c.req.param("id"), patch);
      return pipelineById(tx, c.req.param("id"));
    });
    return c.json({ pipeline } satisfies PipelineReply);
  });

  app.delete("/pipelines/:id", (c) => {
    c.var.account.write((tx) => deletePipeline(tx, c.req.param("id")));
    return c.json({ ok: true });
  });
}

function statusRoutes(app: App): void {
  const path = "/contact-statuses";

  app.get(path, (c) => c.json(contactStatuses(c.var.account)));

  app.post(path, async (c) => {
    const status = await readBody(
      c,
      z.object({ name, color: color.optional(), is_default: z.boolean().default(false) }),
    );
    return c.json({
      status: c.var.account.write((tx) => createStatus(tx, status)),
    } satisfies ContactStatusReply);
  });

  app.post(`${path}/reorder`, async (c) => {
    const order = await readBody(c, ids);
    c.var.account.write((tx) => reorderStatuses(tx, order.ids));
    return c.json({ ok: true });
  });

  app.post(`${path}/apply-template`, async (c) => {
    const { role } = await readBody(c, z.object({ role: text(100) }));
    return c.json(c.var.account.write((tx) => applyTradeStatuses(tx, role)));
  });

  app.patch(`${path}/:id`, async (c) => {
    const patch = await readBody(c, z.object({ name, color, is_default: z.boolean() }).partial());
    return c.json({
      status: c.var.account.write((tx) => updateStatus(tx, c.req.param("id"), patch)),
    } satisfies ContactStatusReply);
  });

  app.delete(`${path}/:id`, (c) => {
    const moved = c.var.account.write((tx) =>
      removeStatus(tx, c.req.param("id"), c.req.query("move_to")),
    );
    return c.json({ moved });
  });
}
