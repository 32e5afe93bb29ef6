/** The requests of the workflows page. */
import { z } from "zod";
import type { RunSubject, WorkflowRun, WorkflowSummary } from "../../domain/api/workflows.ts";
import { nextFire } from "../../domain/workflows/schedule.ts";
import type { App } from "../core/area.ts";
import { readBody, text } from "../core/http/read.ts";
import type { Service } from "../core/service.ts";
import type { Account } from "../core/store/account.ts";
import { secondsOf } from "../core/store/times.ts";
import { assertSchedule, changes, definition, schedule } from "./definition.ts";
import { limitRoutes } from "./limits.ts";
import { workflowById } from "./rows.ts";
import { type ListedRun, listRuns } from "./runs.ts";
import { runNow, waitForOutcome } from "./starting.ts";
import { findStartable, startTogether } from "./tagged-contacts.ts";
import {
  createWorkflow,
  deleteWorkflow,
  listWorkflows,
  summaryOf,
  updateWorkflow,
} from "./workflows.ts";

const subject = z.union([
  z.object({ entity_type: z.literal("contact", "can only be a contact"), entity_id: text(100) }),
  z.strictObject({}),
]);
const MAX_PREVIEWED = 5;

export function workflowRoutes(app: App, service: Service): void {
  limitRoutes(app);
  taggingRoutes(app);

  app.get("/workflows", (c) => {
    const workflows = listWorkflows(c.var.account, service.now());
    return c.json({ workflows });
  });
  app.post("/workflows", async (c) => {
    const given = await readBody(c, definition);
    const { id } = c.var.account.write((tx) => createWorkflow(tx, given));
    return c.json(workflowReply(c.var.account, id), 201);
  });
  app.post("/workflows/preview-schedule", async (c) => {
    const { trigger_config: config } = await readBody(c, z.object({ trigger_config: schedule }));
    assertSchedule(config);
    const fires: number[] = [];
    let next = nextFire(config, service.now().getTime());
    while (next !== undefined && fires.length < MAX_PREVIEWED) {
      fires.push(Math.floor(next / 1_000));
      next = nextFire(config, next);
    }
    return c.json({ fires });
  });

  app.get("/workflows/:id", (c) => c.json(workflowReply(c.var.account, c.req.param("id"))));
  app.patch("/workflows/:id", async (c) => {
    const given = await readBody(c, changes);
    const id = c.req.param("id");
    c.var.account.write((tx) => updateWorkflow(tx, id, given));
    return c.json(workflowReply(c.var.account, id));
  });
  app.delete("/workflows/:id", (c) => {
    c.var.account.write((tx) => deleteWorkflow(tx, c.req.param("id")));
    return c.json({ ok: true });
  });

  app.get("/workflows/:id/runs", (c) => {
    const { id } = workflowById(c.var.account, c.req.param("id"));
    return c.json({ runs: listRuns(c.var.account, id).map(toWorkflowRun) });
  });
  app.post("/workflows/:id/run", async (c) => {
    const about = (await readBody(c, subject)) as RunSubject;
    const id = c.var.account.write((tx) => runNow(tx, c.req.param("id"), about));
    return c.json(await waitForOutcome(service, c.var.account, id), 201);
  });
}

/** The workflows of contacts that were tagged together. */
function taggingRoutes(app: App): void {
  app.get("/batches/:id/workflows", async (c) => {
    const workflows = await findStartable(c.var.account, c.req.param("id"));
    return c.json({ workflows });
  });
  app.post("/batches/:id/workflows", async (c) => {
    const { workflow_id } = await readBody(c, z.object({ workflow_id: text(100) }));
    await startTogether(c.var.account, c.req.param("id"), workflow_id);
    return c.json({ ok: true }, 201);
  });
}

const workflowReply = (account: Account, id: string): { workflow: WorkflowSummary } => ({
  workflow: summaryOf(account, workflowById(account, id), account.now()),
});

const toWorkflowRun = (run: ListedRun): WorkflowRun => ({
  id: run.id,
  status: run.status,
  triggered_by: run.triggered_by,
  contact: run.contact_id ? { id: run.contact_id, name: run.contact_name || "Unnamed" } : null,
  started_at: secondsOf(run.created_at) ?? 0,
  step_results: run.results,
  error: run.error,
});
