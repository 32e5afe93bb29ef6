import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { newDataDir, startProgram } from "../../main/app/testing.ts";

test("by keyboard alone a new person gets in, stays signed in, and leaves nothing to the next", async () => {
  const dataDir = newDataDir();
  const first = startProgram(dataDir);
  let page = await first.page();
  await signUp(page, "Maya Okafor", "maya@shop.test");
  await tabTo(page, /^e.g. roofing/);
  await page.keyboard.type("Roofing");
  await page.getByText("Site Visit").waitFor();
  await page.keyboard.press("Enter");
  await enterWith(page, "Start me off with example data");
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
  await enterWith(page, "Open my dashboard");
  await page.getByRole("heading", { name: /Liam$/ }).waitFor();
  expect(await page.evaluate("api.onboarding.demoDataStatus()")).toEqual({ seeded: 0 });
  expect(await page.locator("body").innerText()).not.toMatch(/maya|okafor|site visit/i);
});

async function signUp(page: Page, name: string, email: string): Promise<void> {
  await page.getByRole("heading", { name: "Create your account" }).waitFor();
  // There is no sign-in with Google where nobody has set it up.
  expect(await page.getByRole("button").allInnerTexts()).not.toContain("Sign up with Google");
  for (const text of [name, email, "correct horse"]) {
    await page.keyboard.type(text);
    await page.keyboard.press("Tab");
  }
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Welcome to Halvery" }).waitFor();
}

/** Passes over the wizard's steps up to the last, and leaves it by that button. */
async function enterWith(page: Page, last: string): Promise<void> {
  const onward = new RegExp(`^(Skip for now|I'll add them later|${last})$`);
  for (let pressed = ""; pressed !== last; ) {
    await page.getByRole("button", { name: onward }).first().waitFor();
    pressed = await tabTo(page, onward);
    await page.keyboard.press("Enter");
  }
}

/** Answers the words of what has the focus then; a field's are its placeholder. */
async function tabTo(page: Page, wanted: RegExp): Promise<string> {
  for (let steps = 0; steps < 60; steps++) {
    const words = await page.evaluate<string>(
      `(({ activeElement: at }) => at.matches("a, button, input") ? at.placeholder || at.innerText : "")(document)`,
    );
    if (wanted.test(words)) return words;
    await page.keyboard.press("Tab");
    await sleep(5);
  }
  throw new Error(`The Tab key doesn't lead to ${wanted}.`);
}
