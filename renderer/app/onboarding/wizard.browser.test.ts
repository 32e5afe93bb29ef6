import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { openPage } from "../../testing/browser.ts";

const user = {
  id: "maya",
  email: "maya@shop.test",
  display_name: "Maya van Dijk",
  first_name: null,
  last_name: null,
  timezone: "UTC",
  onboarding_completed_at: null,
};
const step = (key: string, optional: boolean, changes = {}) => ({
  key,
  title: `Do ${key}`,
  detail: "",
  href: "/dashboard",
  done: false,
  checked: false,
  optional,
  ...changes,
});

async function openWizard() {
  const calls: [string, ...unknown[]][] = [];
  const failing = new Set<string>();
  const refusal = {};
  const returns =
    (name: string, reply: unknown) =>
    (...args: unknown[]) => {
      calls.push([name, ...args]);
      if (failing.has(name)) throw Object.assign(new Error("fetch failed"), refusal);
      return reply;
    };
  const session = { user: user as object };
  const items = [step("a", false, { done: true }), step("b", false), step("c", true)];
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => session },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      onboarding: {
        roleSuggestions: () => ({
          suggestions: [
            { id: "home_services", label: "Home services" },
            { id: "other", label: "Something else" },
          ],
        }),
        roleTemplatePreview: returns("preview", {
          role: "home_services",
          label: "Home services",
          matched: true,
          stages: [{ name: "Site Visit", kind: "normal" }],
        }),
        updateProfile: returns("profile", user),
        applyRoleTemplate: returns("trade", {}),
        demoDataSeed: returns("examples", {}),
        complete: returns("complete", { ...user, onboarding_completed_at: "2026-12-31" }),
      },
      dashboard: {
        setupChecklist: returns("plan", { items, capabilities: {} }),
        setupChecklistGoals: returns("goals", {}),
      },
    },
  });
  const countCalls = (name: string) => calls.filter((call) => call[0] === name).length;
  return { page, calls, failing, refusal, countCalls, session };
}

async function skipToPlan(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Skip for now" }).click();
  await page.getByRole("button", { name: "I'll add them later" }).click();
  await page.getByRole("heading", { name: "Here's your plan" }).waitFor();
}

test("the profile is saved as typed, and stays in the form when saving fails", async () => {
  const { page, calls, failing, countCalls } = await openWizard();
  failing.add("profile");
  await page.getByPlaceholder("e.g. roofing").pressSequentially("roofing", { delay: 20 });
  await page.getByText("Site Visit").waitFor();
  expect(countCalls("preview")).toBe(1);
  const chip = page.getByRole("button", { name: "Home services" });
  expect(await chip.getAttribute("aria-pressed")).toBe("true");
  expect(await page.getByText("Something else").count()).toBe(0);

  await page.keyboard.press("Enter");
  await page.getByText("That didn't work. Try again.").waitFor();
  expect(await page.getByPlaceholder("e.g. roofing").inputValue()).toBe("roofing");
  failing.delete("profile");
  failing.add("trade");
  await page.getByRole("button", { name: "Continue" }).click();
  await skipToPlan(page);
  expect(calls.findLast(([name]) => name === "profile")?.[1]).toMatchObject({
    first_name: "Maya",
    last_name: "van Dijk",
    display_name: "Maya van Dijk",
    company_name: null,
    industry: "roofing",
  });
  expect(countCalls("trade")).toBe(1);
});

test("if a colleague has completed the wizard meanwhile, the app opens and nothing is changed", async () => {
  const { page, countCalls, session } = await openWizard();
  const button = page.getByRole("button", { name: "Continue" });
  await button.waitFor();
  session.user = { ...user, onboarding_completed_at: "2026-12-31" };
  await button.click();
  await page.getByRole("link", { name: "Home" }).waitFor();
  expect(countCalls("profile")).toBe(0);
});

test("if a colleague has saved the profile first, the wizard keeps it and continues", async () => {
  const { page, failing, refusal, countCalls } = await openWizard();
  failing.add("profile");
  Object.assign(refusal, { code: "CHANGED" });
  await page.getByPlaceholder("e.g. roofing").fill("roofing");
  await page.getByRole("button", { name: "Continue" }).click();
  await skipToPlan(page);
  expect(countCalls("trade")).toBe(0);
});

test("the title has the same position in each step", async () => {
  const { page } = await openWizard();
  const top = async (title: string | RegExp) =>
    (await page.getByRole("heading", { name: title, level: 1 }).boundingBox())?.y;
  const first = await top("Welcome to Halvery");
  expect(first).toBeLessThan(200);
  await page.getByRole("button", { name: "Continue" }).click();
  expect(await top("What did you come here to do?")).toBe(first);
  await skipToPlan(page);
  expect(await top("Here's your plan")).toBe(first);
});

test("the plan opens the first open step, and the app opens even if example data can't be created", async () => {
  const { page, failing, countCalls } = await openWizard();
  failing.add("examples").add("plan");
  await page.getByRole("button", { name: "Continue" }).click();
  await skipToPlan(page);
  expect(countCalls("trade")).toBe(0);
  failing.delete("plan");
  await page.getByRole("button", { name: "Try again" }).click();
  await page.getByRole("button", { name: "Start here: Do b" }).waitFor();
  await page.getByRole("button", { name: /^1 Do a/ }).click();
  await page.getByRole("button", { name: "Open: Do a" }).waitFor();
  expect(await page.getByText("Start here").count()).toBe(0);

  failing.add("complete");
  await page.getByRole("button", { name: "Start me off with example data" }).click();
  await page.getByText("That didn't work. Try again.").waitFor();
  failing.delete("complete");
  await page.getByRole("button", { name: "Start me off with example data" }).click();
  await page.getByRole("link", { name: "Home" }).waitFor();
  expect(countCalls("examples")).toBe(2);
});
