import { type TOTP, URI } from "otpauth";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { registerDealsHandlers } from "../../../main/ipc/deals.ts";
import { registerIdentityHandlers } from "../../../main/ipc/identity.ts";
import { registerOnboardingHandlers } from "../../../main/ipc/onboarding.ts";
import { testDesktop } from "../../../main/ipc/testing.ts";
import { openPage } from "../../testing/browser.ts";

const email = "maya@shop.test";
const password = "correct horse";

/** Opens the account page with the real handlers and the real service. */
async function openAccount() {
  const { api, service } = await testDesktop(
    (endpoint) => registerIdentityHandlers(endpoint, { openExternal: async () => {} }),
    registerOnboardingHandlers,
    registerDealsHandlers,
  );
  await api.auth.signUp(email, password);
  await api.onboarding.complete();
  const { auth, calendarFeed, deals, onboarding } = api;
  const page = await openPage("", {
    api: {
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      ...{ auth, calendarFeed, deals, onboarding },
    } as never,
  });
  await openSection(page);
  return { page, api, service };
}

async function openSection(page: Page) {
  await page.getByRole("navigation", { name: "Places" }).getByRole("link").first().waitFor();
  await page.evaluate("location.hash = '#/settings/account'");
}

test("two-factor sign-in works with an authenticator app, and with a recovery code instead", async () => {
  const { page, service } = await openAccount();
  await page.getByRole("button", { name: "Enable two-factor" }).press("Enter");
  await page.keyboard.type(password);
  await page.keyboard.press("Enter");
  const uri = await page.getByRole("link", { name: /^otpauth:/ }).getAttribute("href");
  const app = URI.parse(uri ?? "") as TOTP;
  expect(app).toMatchObject({ issuer: "Halvery", label: email });
  expect(await page.getByRole("main").innerText()).not.toContain(app.secret.base32);
  /** Returns the next code as the authenticator app shows it. Each code is valid for half a minute. */
  const nextCode = () => {
    service.setTime(30_000);
    const code = app.generate({ timestamp: service.service.now().getTime() });
    return `${code.slice(0, 3)} ${code.slice(3)}`;
  };

  await page.getByLabel("Code from your authenticator").fill("000 000");
  await page.keyboard.press("Enter");
  await page.getByText("That code isn't right").waitFor();
  await page.getByLabel("Code from your authenticator").fill(nextCode());
  await page.keyboard.press("Enter");
  const codes = page.getByRole("region", { name: "Save your recovery codes" });
  const recovery = await codes.getByRole("listitem").first().innerText();
  await codes.getByLabel("I've saved these codes").press("Space");
  await codes.getByRole("button", { name: "Done" }).press("Enter");
  await page.getByText("On — sign-in requires a code").waitFor();
  // The form to change the login email asks for a code at once, without reloading the page.
  await page.getByRole("button", { name: "Change login email" }).click();
  await page.getByLabel("Authenticator code or a recovery code").waitFor();

  const signInWith = async (fillIn: () => Promise<void>) => {
    await page.getByRole("button", { name: /^Sign out Halvery on/ }).click();
    await page.getByLabel("Email").fill(email);
    await page.getByLabel("Password").fill(password);
    await page.keyboard.press("Enter");
    await page.getByLabel("Authenticator code").waitFor();
    await fillIn();
    await page.keyboard.press("Enter");
    await openSection(page);
  };
  await signInWith(() => page.getByLabel("Authenticator code").fill(nextCode()));
  await signInWith(async () => {
    await page.getByRole("button", { name: "Lost your device?" }).click();
    await page.getByLabel("Recovery code").fill(recovery);
  });
  await page.getByText("On — sign-in requires a code").waitFor();
});

test("signing out another device works, and a computer that was signed out shows the sign-in at the next click", async () => {
  const { page, service } = await openAccount();
  const signIn = async () => {
    const { body } = await service.call<{ token: string }>("POST", "/login", { email, password });
    return service.as(body.token);
  };
  const phone = await signIn();
  await page.reload();
  await openSection(page);
  const signOutPhone = page.getByRole("button", { name: "Sign out Unknown device" });
  await signOutPhone.click();
  await page.getByText("Unknown device signed out.").waitFor();
  expect((await phone("GET", "/me")).status).toBe(401);

  const laptop = await signIn();
  await page.reload();
  await openSection(page);
  await signOutPhone.waitFor();
  expect((await laptop("POST", "/me/sessions/sign-out-others")).body).toEqual({ signed_out: 1 });
  await signOutPhone.click();
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  expect((await laptop("GET", "/me")).status).toBe(200);
});

test("the user can renew the calendar link with the password, or when signing out other devices", async () => {
  const { page, api, service } = await openAccount();
  const { url: first } = await api.calendarFeed.create();
  await service.call("POST", "/login", { email, password });
  await page.reload();
  await openSection(page);
  const link = async () => (await api.calendarFeed.get()).url;

  await page.getByRole("button", { name: "Change password" }).click();
  const newLink = page.getByLabel("Make a new private link for the calendar");
  expect(await newLink.isChecked()).toBe(false);
  await page.getByLabel("Current password").fill(password);
  await page.getByLabel("New password (8+ chars)").fill(`${password} 2`);
  await page.getByLabel("Confirm new password").fill(`${password} 2`);
  await page.keyboard.press("Enter");
  await page.getByText("Password changed.").waitFor();
  expect(await link()).toBe(first);

  await service.call("POST", "/login", { email, password: `${password} 2` });
  await page.reload();
  await openSection(page);
  await page.getByRole("button", { name: "Sign out the other" }).click();
  expect(await newLink.isChecked()).toBe(true);
  await page.getByRole("button", { name: "Sign them out" }).click();
  await page.getByText("The calendar has a new link.").waitFor();
  expect((await service.call("GET", new URL(first ?? "").pathname)).status).toBe(404);
  expect(await link()).not.toBe(first);
});
