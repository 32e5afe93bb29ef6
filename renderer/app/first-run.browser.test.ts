import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { newDataDir, startProgram } from "../../main/app/testing.ts";

test("a new user signs up by keyboard, stays signed in after a restart, and the next user sees none of their data", async () => {
  const dataDir = newDataDir();
  const first = startProgram(dataDir);
  let page = await first.page();
  await signUp(page, "Maya Okafor", "maya@shop.test");
  await tabTo(page, /^e.g. roofing/);
  await page.keyboard.type("Roofing");
  await page.getByText("Site Visit").waitFor();
  await page.keyboard.press("Enter");
  await finishWizard(page, "Start me off with example data");
  await page.getByRole("heading", { name: /Maya$/ }).waitFor();
  const stages = await page.evaluate<{ name: string }[]>("api.deals.stages.list()");
  expect(stages.map(({ name }) => name)).toContain("Site Visit");

  first.process.kill("SIGTERM");
  expect(await first.ended).toBe(0);
  page = await startProgram(dataDir).page();
  await page.getByRole("heading", { name: /Maya$/ }).waitFor();
  expect(await page.evaluate("api.onboarding.demoDataStatus()")).toEqual({ seeded: 4 });

  await page.keyboard.press("Escape");
  await tabTo(page, /Maya Okafor/);
  await page.keyboard.press("Enter");
  await page.getByRole("menuitem", { name: "Sign out" }).press("Enter");
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  await tabTo(page, /^Create an account$/);
  await page.keyboard.press("Enter");
  await signUp(page, "Liam", "liam@shop.test");
  await page.keyboard.press("Enter");
  await finishWizard(page, "Open my dashboard");
  await page.getByRole("heading", { name: /Liam$/ }).waitFor();
  expect(await page.evaluate("api.onboarding.demoDataStatus()")).toEqual({ seeded: 0 });
  expect(await page.locator("body").innerText()).not.toMatch(/maya|okafor|site visit/i);
});

async function signUp(page: Page, name: string, email: string): Promise<void> {
  await page.getByRole("heading", { name: "Create your account" }).waitFor();
  // The service isn't set up for Google, so the button must not appear.
  expect(await page.getByRole("button").allInnerTexts()).not.toContain("Sign up with Google");
  for (const text of [name, email, "correct horse"]) {
    await page.keyboard.type(text);
    await page.keyboard.press("Tab");
  }
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Welcome to Halvery" }).waitFor();
}

/** Skips the steps of the wizard, and presses the given button in the last one. */
async function finishWizard(page: Page, lastButton: string): Promise<void> {
  const buttons = new RegExp(`^(Skip for now|I'll add them later|${lastButton})$`);
  for (let pressed = ""; pressed !== lastButton; ) {
    await page.getByRole("button", { name: buttons }).first().waitFor();
    pressed = await tabTo(page, buttons);
    await page.keyboard.press("Enter");
  }
}

/** Presses Tab until the focused element has the given text or placeholder, and returns this text. */
async function tabTo(page: Page, wanted: RegExp): Promise<string> {
  for (let steps = 0; steps < 60; steps++) {
    const text = await page.evaluate<string>(
      `(({ activeElement: focused }) =>
        focused.matches("a, button, input") ? focused.placeholder || focused.innerText : "")(document)`,
    );
    if (wanted.test(text)) return text;
    await page.keyboard.press("Tab");
    await sleep(5);
  }
  throw new Error(`The Tab key doesn't lead to ${wanted}.`);
}
