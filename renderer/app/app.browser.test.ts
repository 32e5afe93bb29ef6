import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openStage, type Stage, type StubApi } from "../testing/browser.ts";

let stage: Stage;
beforeAll(async () => {
  stage = await openStage("index.html");
});
afterAll(() => stage.close());

const person = (id: string, name: string) => ({
  id,
  email: `${id}@example.test`,
  display_name: name,
  first_name: name.split(" ")[0],
  email_verified: 1,
  timezone: "UTC",
  onboarding_completed_at: "2026-01-05T09:00:00.000Z",
});
const maya = person("maya", "Maya Okafor");
const liam = person("liam", "Liam O'Shea");

/** A bridge on which the account with the given password signs in. */
function bridge(changes: StubApi = {}): StubApi {
  return {
    auth: {
      getActiveSession: () => null,
      signIn: (email: string) => ({ ok: true, user: email.startsWith("maya") ? maya : liam }),
      signOut: () => ({ ok: true }),
    },
    settings: { getAll: () => ({}), get: () => null, set: () => {} },
    ...changes,
  };
}

async function signIn(page: Page, email: string): Promise<void> {
  await page.getByLabel("Email").fill(email);
  await page.getByLabel("Password").fill("correct horse");
  await page.keyboard.press("Enter");
  await page.getByText(email).waitFor();
}

test("after signing out without a reply of the service, another user sees nothing of the first", async () => {
  let unread = 7;
  const api = bridge({
    email: { isConfigured: () => true, unreadCount: () => unread },
    tasks: { overdueCount: () => unread },
  });
  (api.auth as StubApi).signOut = () => new Promise(() => {});
  const page = await stage.open("", { api });
  await signIn(page, maya.email);
  await page.evaluate(() => localStorage.setItem("hv.lastScreen", "/contacts/1"));

  await page.getByRole("button", { name: "Maya Okafor" }).press("Enter");
  await page.getByRole("menuitem", { name: "Sign out" }).press("Enter");
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  expect(await page.evaluate(() => localStorage.getItem("hv.lastScreen"))).toBeNull();

  unread = 0;
  await signIn(page, liam.email);
  expect(await page.locator("body").innerText()).not.toMatch(/maya|7/i);
});

test("a session that the service has ended leads to the sign-in screen, and not again after the next sign-in", async () => {
  let ended = false;
  const api = bridge({
    nav: {
      layoutGet: () => {
        if (ended) throw new Error("Session invalid or expired. Sign in again.");
        return { layout: null };
      },
    },
  });
  (api.auth as StubApi).getActiveSession = () => ({ user: maya });
  ended = true;
  const page = await stage.open("", { api });
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  ended = false;
  await signIn(page, maya.email);
  await page.getByRole("link", { name: "Home" }).waitFor();
});

test("the palette takes every key while it is open, and gives the focus back", async () => {
  const api = bridge();
  (api.auth as StubApi).getActiveSession = () => ({ user: maya });
  const page = await stage.open("", { api });
  const account = page.getByRole("button", { name: "Maya Okafor" });
  await account.focus();

  await page.keyboard.press("Control+k");
  const field = page.getByRole("combobox");
  await page.keyboard.type("theme/");
  expect(await field.inputValue()).toBe("theme/");
  await page.keyboard.press("Escape");
  await field.waitFor({ state: "detached" });
  expect(await account.evaluate((button) => button === document.activeElement)).toBe(true);

  await page.keyboard.press("Control+k");
  await page.keyboard.type("theme");
  await page.keyboard.press("Enter");
  await field.waitFor({ state: "detached" });
  expect(await page.locator("html").getAttribute("data-theme")).toBe("dark");
});
