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
  const asked: [string, ...unknown[]][] = [];
  const failing = new Set<string>();
  const refusal = {};
  const answer =
    (name: string, reply: unknown) =>
    (...args: unknown[]) => {
      asked.push([name, ...args]);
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
        roleTemplatePreview: answer("preview", {
          role: "home_services",
          label: "Home services",
          matched: true,
          stages: [{ name: "Site Visit", kind: "normal" }],
        }),
        updateProfile: answer("profile", user),
        applyRoleTemplate: answer("trade", {}),
        demoDataSeed: answer("examples", {}),
        complete: answer("complete", { ...user, onboarding_completed_at: "2026-12-31" }),
      },
      dashboard: {
        setupChecklist: answer("plan", { items, capabilities: {} }),
        setupChecklistGoals: answer("goals", {}),
      },
    },
  });
  const times = (name: string) => asked.filter(([one]) => one === name).length;
  return { page, asked, failing, refusal, times, session };
}

async function toPlan(page: Page): Promise<void> {
  await page.getByRole("button", { name: "Skip for now" }).click();
  await page.getByRole("button", { name: "I'll add them later" }).click();
  await page.getByRole("heading", { name: "Here's your plan" }).waitFor();
}

test("the profile goes out as typed, and stays when it could not be saved", async () => {
  const { page, asked, failing, times } = await openWizard();
  failing.add("profile");
  await page.getByPlaceholder("e.g. roofing").pressSequentially("roofing", { delay: 20 });
  await page.getByText("Site Visit").waitFor();
  expect(times("preview")).toBe(1);
  const chip = page.getByRole("button", { name: "Home services" });
  expect(await chip.getAttribute("aria-pressed")).toBe("true");
  expect(await page.getByText("Something else").count()).toBe(0);

  await page.keyboard.press("Enter");
  await page.getByText("That didn't work. Try again.").waitFor();
  expect(await page.getByPlaceholder("e.g. roofing").inputValue()).toBe("roofing");
  failing.delete("profile");
  failing.add("trade");
  await page.getByRole("button", { name: "Continue" }).click();
  await toPlan(page);
  expect(asked.findLast(([name]) => name === "profile")?.[1]).toMatchObject({
    first_name: "Maya",
    last_name: "van Dijk",
    display_name: "Maya van Dijk",
    company_name: null,
    industry: "roofing",
  });
  expect(times("trade")).toBe(1);
});

test("whoever begins after a colleague is through changes nothing, and comes into the app", async () => {
  const { page, times, session } = await openWizard();
  const button = page.getByRole("button", { name: "Continue" });
  await button.waitFor();
  session.user = { ...user, onboarding_completed_at: "2026-12-31" };
  await button.click();
  await page.getByRole("link", { name: "Home" }).waitFor();
  expect(times("profile")).toBe(0);
});

test("who fills in the profile at the same time as a colleague goes on with what they entered", async () => {
  const { page, failing, refusal, times } = await openWizard();
  failing.add("profile");
  Object.assign(refusal, { code: "CHANGED" });
  await page.getByPlaceholder("e.g. roofing").fill("roofing");
  await page.getByRole("button", { name: "Continue" }).click();
  await toPlan(page);
  expect(times("trade")).toBe(0);
});

test("each step has its title where the one before had it", async () => {
  const { page } = await openWizard();
  const top = async (title: string | RegExp) =>
    (await page.getByRole("heading", { name: title, level: 1 }).boundingBox())?.y;
  const first = await top("Welcome to Halvery");
  expect(first).toBeLessThan(200);
  await page.getByRole("button", { name: "Continue" }).click();
  expect(await top("What did you come here to do?")).toBe(first);
  await toPlan(page);
  expect(await top("Here's your plan")).toBe(first);
});

test("the plan opens at the first thing to do, and leads into the app even without examples", async () => {
  const { page, failing, times } = await openWizard();
  failing.add("examples").add("plan");
  await page.getByRole("button", { name: "Continue" }).click();
  await toPlan(page);
  expect(times("trade")).toBe(0);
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
  expect(times("examples")).toBe(2);
});
