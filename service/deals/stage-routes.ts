/** The endpoints of pipelines and their stages. */
import { z } from "zod";
import type { DealStageReply, PipelineReply, PipelinesReply } from "../../domain/api/deals.ts";
import { tradeOf } from "../../domain/trades.ts";
import type { App } from "../core/area.ts";
import { color, idList, name, readBody, text } from "../core/http/read.ts";
import { mergeWithStored, withBefore } from "../core/records/changes.ts";
import { renameUses } from "../core/records/uses.ts";
import { update } from "../core/store/account.ts";
import { writeInChunks } from "../core/store/chunks.ts";
import { dealsIn, moveDeals, moveToStage } from "./deals.ts";
import {
  createPipeline,
  createStage,
  deletePipeline,
  deleteStage,
  pipelineById,
  pipelines,
  reorderStages,
  updateStage,
} from "./stages.ts";

const flag = z.literal([0, 1]);
const stage = z
  .object({
    name: name(),
    color,
    is_won: flag,
    is_lost: flag,
    archived: flag,
    probability: z.number().int().min(0).max(100).nullable(),
    rot_days: z.number().int().min(0).max(10_000).nullable(),
  })
  .partial();

export function stageRoutes(app: App): void {
  app.post("/deal-stages", async (c) => {
    const fields = await readBody(c, stage.extend({ pipeline_id: text(100).nullish() }));
    const made = c.var.account.write((tx) => createStage(tx, fields));
    return c.json({ stage: made } satisfies DealStageReply, 201);
  });

  app.post("/deal-stages/reorder", async (c) => {
    const { ids } = await readBody(c, z.object({ ids: idList }));
    c.var.account.write((tx) => reorderStages(tx, ids));
    return c.json({ ok: true });
  });

  app.patch("/deal-stages/:id", async (c) => {
    const position = z.number().int().min(0).optional();
    const patch = await readBody(c, withBefore(stage.extend({ position })));
    const changed = c.var.account.write((tx) => updateStage(tx, c.req.param("id"), patch));
    return c.json({ stage: changed } satisfies DealStageReply);
  });

  app.delete("/deal-stages/:id", async (c) => {
    const id = c.req.param("id");
    const target = c.req.query("reassign_to");
    const { account } = c.var;
    if (target) {
      await writeInChunks(account, dealsIn(account, id), (tx, ids) =>
        moveToStage(tx, ids, id, target),
      );
    }
    account.write((tx) => {
      if (target) moveDeals(tx, id, target);
      deleteStage(tx, id, target);
    });
    return c.json({ ok: true });
  });

  app.get("/pipelines", (c) =>
    c.json({ pipelines: pipelines(c.var.account) } satisfies PipelinesReply),
  );

  app.post("/pipelines", async (c) => {
    const body = z.object({ name: name(), template: text(100).optional() });
    const fields = await readBody(c, body);
    const { stages } = tradeOf(fields.template);
    const pipeline = c.var.account.write((tx) => createPipeline(tx, fields.name, stages));
    return c.json({ pipeline } satisfies PipelineReply, 201);
  });

  app.patch("/pipelines/:id", async (c) => {
    const body = await readBody(c, withBefore(z.object({ name: name() })));
    const id = c.req.param("id");
    const pipeline = c.var.account.write((tx) => {
      const patch = mergeWithStored(pipelineById(tx, id), body);
      renameUses(tx, "pipelines", id, patch.name);
      update(tx, "pipelines", id, patch);
      return pipelineById(tx, id);
    });
    return c.json({ pipeline } satisfies PipelineReply);
  });

  app.delete("/pipelines/:id", (c) => {
    c.var.account.write((tx) => deletePipeline(tx, c.req.param("id")));
    return c.json({ ok: true });
  });
}
