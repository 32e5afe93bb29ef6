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
const waitForHome = (page: Page) => page.getByRole("link", { name: "Home" }).waitFor();

async function submit(page: Page, email: string, password: string): Promise<void> {
  await page.getByLabel("Email").fill(email);
  await page.getByLabel("Password").fill(password);
  await page.keyboard.press("Enter");
}

test("the second factor is a code from the authenticator, or a recovery code", async () => {
  const sent: unknown[] = [];
  const page = await open({
    signIn: (_email: string, _password: string, factor?: object) => {
      sent.push(factor);
      if (!factor) return refusal("MFA_REQUIRED", "Enter the code.");
      return "mfa_code" in factor ? refusal("WRONG_CODE", "Wrong.") : { ok: true, user: maya };
    },
  });
  await submit(page, " maya@shop.test", "correct horse");
  const verify = page.getByRole("button", { name: "Verify and sign in" });
  await verify.waitFor();
  expect(await verify.isDisabled()).toBe(true);
  expect(await page.getByLabel("Password").isDisabled()).toBe(true);
  expect(await page.getByText("Continue with Google").count()).toBe(0);

  // As a user pastes it.
  await page.keyboard.insertText("123 456");
  await page.keyboard.press("Enter");
  await page.getByText("Wrong.").waitFor();
  await press(page, "Lost your device? Use a recovery code");
  expect(await page.getByLabel("Recovery code").inputValue()).toBe("");
  await page.keyboard.type("ABCD-1234");
  await page.keyboard.press("Enter");
  await waitForHome(page);
  expect(sent).toEqual([undefined, { mfa_code: "123456" }, { recovery_code: "ABCD-1234" }]);
});

test("sign-up with Google can be cancelled, and a refused one continues where the email can be sent again", async () => {
  let reply = (_: object) => {};
  const page = await open({
    googleSignIn: () =>
      new Promise((resolve) => {
        reply = resolve;
      }),
    googleCancel: () => reply(refusal("GOOGLE_ABORTED", "Cancelled.")),
  });
  const requests: unknown[] = [];
  await page.route("**/resend-verification", (route) => {
    requests.push(route.request().postDataJSON());
    return route.fulfill({ status: requests.length === 1 ? 500 : 200, json: { ok: true } });
  });
  await press(page, "Create an account");
  await press(page, "Sign up with Google");
  await page.getByText("Waiting for Google…").waitFor();
  await press(page, "Cancel");
  await page.getByRole("button", { name: "Sign up with Google" }).waitFor();
  expect(await page.getByRole("alert").count()).toBe(0);

  await press(page, "Sign up with Google");
  await page.getByText("Waiting for Google…").waitFor();
  reply({ ...refusal("GOOGLE_UNCONFIRMED", "Confirm it first."), email: "Maya@shop.test" });
  await page.getByText("Confirm it first.").waitFor();
  expect(await page.getByLabel("Email").inputValue()).toBe("Maya@shop.test");
  await press(page, "Resend verification email");
  await press(page, "Could not resend. Try again");
  await page.getByText("Verification email re-sent to maya@shop.test.").waitFor();
  expect(requests).toEqual([{ email: "maya@shop.test" }, { email: "maya@shop.test" }]);
});

test("after Google, the user confirms the account before the app opens", async () => {
  const confirmed: unknown[] = [];
  const page = await open({
    googleSignIn: (email?: string) => {
      confirmed.push(email);
      if (email) return { ok: true, user: maya, created: false };
      return {
        ...refusal("GOOGLE_WHOSE"),
        email: confirmed.length === 1 ? "eve@evil.test" : maya.email,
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
  await waitForHome(page);
  expect(confirmed).toEqual([undefined, undefined, maya.email]);
});

test("sign-up says what is missing, what has failed, and who sends the email", async () => {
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
  await submit(page, "maya@shop.test", "1234567");
  await page.getByText("a password of at least 8 characters are required").waitFor();
  expect(sent).toEqual([]);
  await submit(page, "maya@shop", "correct horse");
  await page
    .getByRole("textbox", { name: "Email", description: "Invalid email address" })
    .waitFor();
  await submit(page, "maya@shop.test", "correct horse");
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

test("a password reset is confirmed after any reply of the service, but not without a reply", async () => {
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

test("for an account on this computer, the last address is filled in, and a forgotten password can be changed at once", async () => {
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

test("a session is restored as soon as the service can be reached again", async () => {
  let isBack = false;
  const replies = [refusal("NETWORK", "fetch failed"), { ok: true, sessions: [] }];
  const page = await open({
    // This address is filled in, not typed, so the page still tries by itself.
    waysIn: () => ({ google: false, isNew: false, email: "mya@shop.test" }),
    getActiveSession: () => (isBack ? { user: maya } : null),
    sessionsList: () => replies.shift(),
  });
  await press(page, "Try again");
  await page.getByText("You are still signed in").waitFor();
  isBack = true;
  await waitForHome(page);
});
