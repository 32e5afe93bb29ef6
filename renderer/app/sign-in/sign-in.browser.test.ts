import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { openPage, type StubApi } from "../../testing/browser.ts";

const maya = {
  id: "maya",
  email: "maya@shop.test",
  display_name: "Maya",
  first_name: "Maya",
  timezone: "UTC",
  onboarding_completed_at: "2026-01-05T09:00:00.000Z",
};
const refusal = (code: string, message = "") => ({ ok: false, code, message });

const open = (auth: StubApi) =>
  openPage("", {
    api: {
      auth: { getActiveSession: () => null, googleCancel: () => ({ ok: true }), ...auth },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      deals: { pipelines: { list: () => [] } },
    },
  });
const press = (page: Page, name: string | RegExp) => page.getByRole("button", { name }).click();
const home = (page: Page) => page.getByRole("link", { name: "Home" }).waitFor();

async function fill(page: Page, email: string, password: string): Promise<void> {
  await page.getByLabel("Email").fill(email);
  await page.getByLabel("Password").fill(password);
  await page.keyboard.press("Enter");
}

test("the second factor is a code of the authenticator, or else a recovery code", async () => {
  const sent: unknown[] = [];
  const page = await open({
    signIn: (_email: string, _password: string, factor?: object) => {
      sent.push(factor);
      if (!factor) return refusal("MFA_REQUIRED", "Enter the code.");
      return "mfa_code" in factor ? refusal("WRONG_CODE", "Wrong.") : { ok: true, user: maya };
    },
  });
  await fill(page, " maya@shop.test", "correct horse");
  const verify = page.getByRole("button", { name: "Verify and sign in" });
  await verify.waitFor();
  expect(await verify.isDisabled()).toBe(true);
  expect(await page.getByLabel("Password").isDisabled()).toBe(true);
  expect(await page.getByText("Continue with Google").count()).toBe(0);

  // As a paste brings it.
  await page.keyboard.insertText("123 456");
  await page.keyboard.press("Enter");
  await page.getByText("Wrong.").waitFor();
  await press(page, "Lost your device? Use a recovery code");
  expect(await page.getByLabel("Recovery code").inputValue()).toBe("");
  await page.keyboard.type("ABCD-1234");
  await page.keyboard.press("Enter");
  await home(page);
  expect(sent).toEqual([undefined, { mfa_code: "123456" }, { recovery_code: "ABCD-1234" }]);
});

test("Google can be called off, and a refused sign-up goes on where the mail can be sent again", async () => {
  let answer = (_: object) => {};
  const page = await open({
    googleSignIn: () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
    googleCancel: () => answer(refusal("GOOGLE_ABORTED", "Cancelled.")),
  });
  const mails: unknown[] = [];
  await page.route("**/resend-verification", (route) => {
    mails.push(route.request().postDataJSON());
    return route.fulfill({ status: mails.length === 1 ? 500 : 200, json: { ok: true } });
  });
  await press(page, "Create an account");
  await press(page, "Sign up with Google");
  await page.getByText("Waiting for Google…").waitFor();
  await press(page, "Cancel");
  await page.getByRole("button", { name: "Sign up with Google" }).waitFor();
  expect(await page.getByRole("alert").count()).toBe(0);

  await press(page, "Sign up with Google");
  await page.getByText("Waiting for Google…").waitFor();
  answer({ ...refusal("GOOGLE_UNCONFIRMED", "Confirm it first."), email: "Maya@shop.test" });
  await page.getByText("Confirm it first.").waitFor();
  expect(await page.getByLabel("Email").inputValue()).toBe("Maya@shop.test");
  await press(page, "Resend verification email");
  await press(page, "Could not resend. Try again");
  await page.getByText("Verification email re-sent to maya@shop.test.").waitFor();
  expect(mails).toEqual([{ email: "maya@shop.test" }, { email: "maya@shop.test" }]);
});

test("who came back from Google is named, and goes on with a yes", async () => {
  const agreed: unknown[] = [];
  const page = await open({
    googleSignIn: (email?: string) => {
      agreed.push(email);
      if (email) return { ok: true, user: maya, created: false };
      return {
        ...refusal("GOOGLE_WHOSE"),
        email: agreed.length === 1 ? "eve@evil.test" : maya.email,
      };
    },
    googleCancel: () => ({ ok: true }),
  });
  await press(page, "Continue with Google");
  await page.getByText("eve@evil.test").waitFor();
  await press(page, "No");
  await press(page, "Continue with Google");
  await page.getByText(maya.email).waitFor();
  await press(page, "Yes, go on");
  await home(page);
  expect(agreed).toEqual([undefined, undefined, maya.email]);
});

test("a sign-up says what is missing, what failed, and where the mail comes from", async () => {
  const replies: object[] = [
    refusal("INVALID_EMAIL", "Invalid email address"),
    refusal("NETWORK", "fetch failed"),
    refusal("NETWORK", "fetch failed (ECONNREFUSED)"),
    refusal("EMAIL_TAKEN", "Taken."),
    { ok: true, signedIn: false, user: maya, message: null, sender: "crm@shop.test" },
  ];
  const sent: unknown[][] = [];
  const page = await open({
    signUp: (...args: unknown[]) => {
      sent.push(args);
      return replies.shift();
    },
  });
  await press(page, "Create an account");
  await fill(page, "maya@shop.test", "1234567");
  await page.getByText("a password of at least 8 characters are required").waitFor();
  expect(sent).toEqual([]);
  await fill(page, "maya@shop", "correct horse");
  await page
    .getByRole("textbox", { name: "Email", description: "Invalid email address" })
    .waitFor();
  await fill(page, "maya@shop.test", "correct horse");
  await page.getByText("Your account may be ready: try signing in.").waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("Halvery can't reach your account right now.").waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("Taken.").waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("the sender is crm@shop.test.").waitFor();
  expect(sent[1]?.slice(0, 2)).toEqual(["maya@shop.test", "correct horse"]);
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
});

test("a reset is confirmed whatever the service answers, but not when nothing answers", async () => {
  const page = await open({});
  const statuses = [502, 429];
  await page.route("**/password/reset-request", (route) =>
    route.fulfill({ status: statuses.shift() ?? 500, json: {} }),
  );
  await page.getByLabel("Email").fill("maya@shop.test");
  await page.getByLabel("Password").fill("half of i");
  await press(page, "Forgot password?");
  await press(page, "Send reset link");
  await page.getByText("Halvery can't reach your account. Check your connection.").waitFor();
  await press(page, "Send reset link");
  await page.getByText("if an account exists for maya@shop.test, a reset link").waitFor();
  await press(page, "Back to sign in");
  expect(await page.getByLabel("Password").inputValue()).toBe("half of i");
});

test("on one's own computer the last address stands there, and a forgotten password is set anew at once", async () => {
  const set: string[][] = [];
  const page = await open({
    waysIn: () => ({ google: false, isNew: false, email: "mya@shop.test" }),
    setPasswordHere: (...given: string[]) => {
      set.push(given);
      return { ok: true };
    },
  });
  await page.route("**/password/reset-request", (route) =>
    route.fulfill({ json: { ok: true, message: "No mail server.", isHere: true } }),
  );
  await expect.poll(() => page.getByLabel("Email").inputValue()).toBe("mya@shop.test");
  await page.keyboard.type("half of it");
  expect(await page.getByLabel("Password").inputValue()).toBe("half of it");
  await press(page, "Forgot password?");
  await press(page, "Send reset link");
  await page.getByLabel("New password").waitFor();
  await page.keyboard.type("battery staple");
  await page.keyboard.press("Enter");
  await page.getByText("Your password is changed.").waitFor();
  expect(set).toEqual([["mya@shop.test", "battery staple"]]);
});

test("a session that could not be opened at the start opens once the service is back", async () => {
  let isBack = false;
  const replies = [refusal("NETWORK", "fetch failed"), { ok: true, sessions: [] }];
  const page = await open({
    // An address that nobody has typed doesn't keep the page from trying by itself.
    waysIn: () => ({ google: false, isNew: false, email: "mya@shop.test" }),
    getActiveSession: () => (isBack ? { user: maya } : null),
    sessionsList: () => replies.shift(),
  });
  await press(page, "Try again");
  await page.getByText("You are still signed in").waitFor();
  isBack = true;
  await home(page);
});
