import { expect, test } from "vitest";
import { registerDashboardHandlers } from "./dashboard/index.ts";
import { registerDealsHandlers } from "./deals.ts";
import { registerOnboardingHandlers } from "./onboarding.ts";
import { testDesktop } from "./testing.ts";

test("the wizard sets the account up for a trade, and can add and remove example data", async () => {
  const { api } = await testDesktop(
    registerOnboardingHandlers,
    registerDashboardHandlers,
    registerDealsHandlers,
  );
  const { suggestions } = await api.onboarding.roleSuggestions();
  expect(suggestions).toContainEqual({ id: "real_estate", label: "Real estate" });
  expect(await api.onboarding.roleTemplatePreview("")).toMatchObject({ matched: false });
  expect(await api.onboarding.roleTemplatePreview("Real estate & more")).toMatchObject({
    role: "real_estate",
    matched: true,
  });
  await api.onboarding.applyRoleTemplate("Real estate");
  expect((await api.deals.stages.list()).map((stage) => stage.name)).toContain("Showing/Meeting");
  await api.onboarding.renameStagesForRole("sales");
  expect((await api.deals.stages.list()).map((stage) => stage.name)).toContain("Closed Won");

  const { seeded } = await api.onboarding.demoDataSeed();
  expect(await api.onboarding.demoDataStatus()).toEqual({ seeded });
  expect((await api.onboarding.demoDataRemove()).removed).toBeGreaterThan(seeded);
  expect(await api.deals.list()).toEqual([]);

  await api.dashboard.setupChecklistGoals(["invoice"]);
  await api.dashboard.setupChecklistCheck("invoice", true);
  const { items } = await api.dashboard.setupChecklist();
  expect(items[1]).toMatchObject({ key: "invoice", checked: true });
});

test("the preview has the tags and stages of a trade, and usual ones for an unknown trade", async () => {
  const { api } = await testDesktop(registerOnboardingHandlers);
  const { tags, stages } = await api.onboarding.templatePreview("real_estate");
  expect([tags[0], tags[5]]).toEqual([
    { name: "Buyer", color: "blue" },
    { name: "Lead", color: "blue" },
  ]);
  expect(stages.slice(-3)).toEqual([
    { name: "Closing", kind: "normal" },
    { name: "Won", kind: "won" },
    { name: "Lost", kind: "lost" },
  ]);
  const other = await api.onboarding.templatePreview("constructor");
  expect(other.stages.map((stage) => stage.name)).toEqual(["New", "In Progress", "Won", "Lost"]);
});
