/** The first start of an account: trades, example data and the setup checklist. */
import { z } from "zod";
import type {
  ExampleDataRemovedReply,
  ExampleDataReply,
  RoleSuggestion,
  RoleTemplatePreview,
  SetupChecklist,
} from "../../domain/api/onboarding.ts";
import { TRADES } from "../../domain/trades.ts";
import type { Area } from "../core/area.ts";
import { readBody, text } from "../core/http/read.ts";
import { chooseGoals, setupChecklist, tickStep } from "./checklist.ts";
import { countUnusedContacts, removeExamples, seedExamples } from "./example-data.ts";
import { SETUP_STEPS } from "./steps.ts";
import { applyTrade, previewTrade, renameStages } from "./trades.ts";

const key = z.enum(SETUP_STEPS.map((step) => step.key));
const trade = z.object({ role: text(200).trim() });

export const onboarding: Area = {
  routes(app, service) {
    app.get("/setup-checklist", (c) =>
      c.json(setupChecklist(service, c.var.account) satisfies SetupChecklist),
    );
    app.post("/setup-checklist/check", async (c) => {
      const step = await readBody(c, z.object({ key, checked: z.boolean() }));
      c.var.account.write((tx) => tickStep(tx, step.key, step.checked));
      return c.json({ ok: true });
    });
    app.post("/setup-checklist/goals", async (c) => {
      const { goals } = await readBody(c, z.object({ goals: z.array(key).max(20) }));
      c.var.account.write((tx) => chooseGoals(tx, goals));
      return c.json({ ok: true });
    });

    app.get("/role-templates", (c) => {
      const role = c.req.query("role");
      if (role !== undefined) {
        return c.json(previewTrade(role.slice(0, 200)) satisfies RoleTemplatePreview);
      }
      const suggestions = Object.entries(TRADES).map(([id, { label }]) => ({ id, label }));
      return c.json({ suggestions } satisfies { suggestions: RoleSuggestion[] });
    });
    app.post("/role-templates/apply", async (c) => {
      const { role } = await readBody(c, trade);
      c.var.account.write((tx) => applyTrade(tx, role));
      return c.json({ ok: true });
    });
    app.post("/deal-stages/rename-for-role", async (c) => {
      const { role } = await readBody(c, trade);
      c.var.account.write((tx) => renameStages(tx, role));
      return c.json({ ok: true });
    });

    app.get("/demo-data", (c) =>
      c.json({ seeded: countUnusedContacts(c.var.account) } satisfies ExampleDataReply),
    );
    app.post("/demo-data", (c) => {
      c.var.account.write(seedExamples);
      return c.json({ seeded: countUnusedContacts(c.var.account) } satisfies ExampleDataReply);
    });
    app.delete("/demo-data", (c) =>
      c.json({ removed: c.var.account.write(removeExamples) } satisfies ExampleDataRemovedReply),
    );
  },
};
