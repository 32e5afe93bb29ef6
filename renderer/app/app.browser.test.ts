import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { openPage, type StubApi } from "../testing/browser.ts";

const open = (api: StubApi) => openPage("", { api });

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

/** Returns a bridge on which Maya and Liam can sign in. */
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

test("after a sign-out without a reply from the service, the next user sees nothing of the previous one", async () => {
  let unread = 4711;
  const api = bridge({
    email: { isConfigured: () => true, unreadCount: () => unread },
    tasks: { overdueCount: () => unread },
  });
  (api.auth as StubApi).signOut = () => new Promise(() => {});
  const page = await open(api);
  await signIn(page, maya.email);
  await page.evaluate(() => localStorage.setItem("hv.lastScreen", "/contacts/1"));

  await page.getByRole("button", { name: "Maya Okafor" }).press("Enter");
  await page.getByRole("menuitem", { name: "Sign out" }).press("Enter");
  await page.getByRole("heading", { name: "Sign in" }).waitFor();
  expect(await page.evaluate(() => localStorage.getItem("hv.lastScreen"))).toBeNull();

  unread = 0;
  await signIn(page, liam.email);
  expect(await page.locator("body").innerText()).not.toMatch(/maya|4,?711/i);
});

test("a banner warns if the computer and the account are in different time zones, and links to the setting", async () => {
  const auth = { getActiveSession: () => ({ user: { ...maya, timezone: "America/Toronto" } }) };
  const api = bridge({ auth });
  const open = (timezoneId: string) => openPage("", { api, timezoneId });
  const banner = /You see the hours of Berlin. Your business goes by those of Toronto/;
  const away = await open("Europe/Berlin");
  await away.getByText(banner).getByRole("link").click();
  await away.getByRole("heading", { name: "General" }).waitFor();
  // New York and Toronto have the same time all year.
  const near = await open("America/New_York");
  await near.getByRole("navigation", { name: "Places" }).getByRole("link").first().waitFor();
  expect(await near.getByText("You see the hours of").count()).toBe(0);
});

test("if the service has ended the session, the sign-in screen opens, and keeps unsaved text for the same user", async () => {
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
  const page = await open(api);
  await page.getByText("You were signed out.").waitFor();
  expect(await page.getByLabel("Email").inputValue()).toBe(maya.email);
  ended = false;
  const draft = () => page.evaluate(() => localStorage.getItem("hv.draft note"));
  await page.evaluate(() => localStorage.setItem("hv.draft note", '"Half a note"'));
  await signIn(page, maya.email);
  await page.getByRole("link", { name: "Home" }).waitFor();
  expect(await draft()).toBe('"Half a note"');

  await page.evaluate(() => {
    window.dispatchEvent(new CustomEvent("halvery:sign-out", { detail: true }));
  });
  await signIn(page, liam.email);
  expect(await draft()).toBeNull();
});

test("notifications and the tray never open an empty page, and an unknown address opens Home", async () => {
  const api = bridge();
  (api.auth as StubApi).getActiveSession = () => ({ user: maya });
  const page = await open(api);
  const text = () => page.locator("main").innerText();
  const home = page.getByText("Customize");
  await home.waitFor();
  for (const route of ["/tasks", "/sms?thread=1", "/inbox"]) {
    await page.evaluate(`location.hash = "#${route}"`);
    await home.waitFor({ state: "detached" });
    await expect.poll(text).not.toBe("");
    await page.evaluate('location.hash = "#/nowhere"');
    await home.waitFor();
  }
});

test("the open palette gets every key, and returns the focus when it closes", async () => {
  const empty = () => [];
  const api = bridge({
    contacts: { list: empty, pick: empty },
    companies: { search: empty },
    deals: { list: empty },
    tasks: { search: empty },
    invoices: { list: () => ({ invoices: [] }) },
    quotes: { list: () => ({ quotes: [] }) },
    documents: { requests: { list: () => ({ requests: [] }) } },
    campaigns: { list: () => ({ campaigns: [] }) },
  });
  (api.auth as StubApi).getActiveSession = () => ({ user: maya });
  const page = await open(api);
  const account = page.getByRole("button", { name: "Maya Okafor" });
  await account.focus();

  // The second "k" comes from holding the key down. It must not close the palette.
  for (const key of ["Control", "k", "k"]) await page.keyboard.down(key);
  for (const key of ["k", "Control"]) await page.keyboard.up(key);
  const field = page.getByRole("combobox");
  await field.waitFor();
  await page.keyboard.type("theme/");
  expect(await field.inputValue()).toBe("theme/");
  await page.keyboard.press("Escape");
  await field.waitFor({ state: "detached" });
  expect(await account.evaluate((button) => button === document.activeElement)).toBe(true);

  await page.keyboard.press("Control+k");
  await page.keyboard.type("nobody of this name");
  await page.getByRole("status").filter({ hasText: "No matches for" }).waitFor();
  await field.fill("theme");
  await page.keyboard.press("Enter");
  await field.waitFor({ state: "detached" });
  expect(await page.locator("html").getAttribute("data-theme")).toBe("dark");
});

test("Enter in the palette waits for the answer, and a company comes before its employees", async () => {
  const slowly =
    <Reply>(reply: Reply) =>
    () =>
      new Promise<Reply>((resolve) => setTimeout(resolve, 400, reply));
  const api = bridge({
    contacts: {
      list: slowly([]),
      pick: slowly([{ id: "p", first_name: "Ned", email: "ned@northwind.test" }]),
    },
    companies: { search: slowly([{ id: "c", name: "Northwind" }]) },
    deals: { list: slowly([]) },
    tasks: { search: slowly([]) },
    invoices: { list: slowly({ invoices: [] }) },
    quotes: { list: slowly({ quotes: [] }) },
    documents: { requests: { list: slowly({ requests: [] }) } },
    campaigns: { list: slowly({ campaigns: [] }) },
  });
  (api.auth as StubApi).getActiveSession = () => ({ user: maya });
  const page = await open(api);
  await page.getByRole("link", { name: "Home" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("n");
  await page.getByRole("option", { name: "Ned" }).waitFor();
  await page.keyboard.type("orthwind");
  await page.keyboard.press("Enter");
  await page.waitForURL(/companies\/c$/);
  expect(await page.getByRole("combobox", { name: "Search or jump to" }).count()).toBe(0);
});

test("after opening a page by keyboard, Tab continues in the page, not in the sidebar", async () => {
  const api = bridge();
  (api.auth as StubApi).getActiveSession = () => ({ user: maya });
  const page = await open(api);
  await page.getByRole("link", { name: "Settings" }).press("Enter");
  await page.getByRole("heading", { name: "Settings", level: 1 }).waitFor();
  await page.keyboard.press("Tab");
  expect(await page.locator("main :focus").count()).toBe(1);
});

test("every way to leave a form with unsaved text asks first", async () => {
  const api = bridge({ deals: { list: () => [], pipelines: { list: () => [] } } });
  (api.auth as StubApi).getActiveSession = () => ({ user: maya });
  const page = await open(api);
  const choose = async (command: string) => {
    await page.keyboard.press("Control+k");
    await page.getByRole("combobox", { name: "Search or jump to" }).fill(command);
    await page.keyboard.press("Enter");
  };
  const question = page.getByRole("dialog", { name: "Discard changes?" });
  const answer = async (name: string) => {
    await question.getByRole("button", { name }).click();
    await question.waitFor({ state: "detached" });
  };
  await page.getByRole("link", { name: "Home" }).waitFor();
  await choose("new contact");
  const name = page.getByLabel("First name");
  await name.fill("Amara");

  await choose("contacts");
  await answer("Keep editing");
  const shellOpens = (route: string) =>
    page.evaluate(
      `dispatchEvent(new CustomEvent("shell:go", { detail: "${route}", cancelable: true }))`,
    );
  await shellOpens("#/contacts");
  await answer("Keep editing");
  expect(await name.inputValue()).toBe("Amara");
  expect(page.url()).toMatch(/dashboard$/);

  await shellOpens("#/contacts");
  await answer("Discard");
  await page.waitForURL(/contacts$/);
  await name.waitFor({ state: "detached" });
  await shellOpens("#/dashboard");
  await page.waitForURL(/dashboard$/);
  await choose("new contact");
  expect(await name.inputValue()).toBe("");
});

test("the notice about the unconfirmed address returns when sending is refused, and disappears after confirming", async () => {
  const user = { ...maya, email_verified: 0 };
  const api = bridge({
    nav: { layoutGet: () => Promise.reject(new Error("Confirm your email address to send.")) },
  });
  (api.auth as StubApi).getActiveSession = () => ({ user });
  const page = await open(api);
  const notice = page.getByRole("status").filter({ hasText: "Confirm your email to send." });
  await notice.getByRole("button", { name: "Dismiss" }).click();
  await notice.waitFor({ state: "detached" });

  // Loading the layout of the sidebar fails here as a call that sends would.
  await page.reload();
  await notice.waitFor();
  await page.getByText("Resend link").nth(1).waitFor();

  user.email_verified = 1;
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByText("Email confirmed. You can send now.").waitFor();
  await notice.waitFor({ state: "detached" });
});

test("a newer version is announced until the user dismisses it", async () => {
  const settings: Record<string, string> = {};
  let reads = 0;
  let latestVersion = "2.4.0";
  const api = bridge({
    settings: {
      getAll: () => ({}),
      get: (key: string) => {
        if (key === "version_check_last_at") return null;
        reads++;
        return settings[key];
      },
      set: (key: string, value: string) => {
        settings[key] = value;
      },
    },
    version: {
      check: () => ({
        hasUpdate: true,
        latestVersion,
        downloadUrl: "https://x.test/",
        releaseNotes: "",
      }),
    },
  });
  (api.auth as StubApi).getActiveSession = () => ({ user: maya });
  const page = await open(api);
  await page.getByRole("button", { name: "Dismiss update notification" }).click();
  await page.reload();
  await expect.poll(() => reads).toBe(2);
  await page.waitForTimeout(200);
  expect(await page.getByText("is available").count()).toBe(0);
  latestVersion = "2.5.0";
  await page.reload();
  await page.getByText("Halvery v2.5.0 is available.").waitFor();
});

test("a theme and a sidebar that were changed on another computer are loaded when the user returns", async () => {
  let theme = "light";
  let main = ["home", "contacts"];
  const api = bridge({
    appearance: { get: () => ({ appearance: { theme } }) },
    nav: { layoutGet: () => ({ layout: { main, more: [] } }) },
  });
  (api.auth as StubApi).getActiveSession = () => ({ user: maya });
  const page = await open(api);
  const first = page.getByRole("navigation", { name: "Places" }).getByRole("link").first();
  await first.getByText("Home").waitFor();
  theme = "dark";
  main = ["contacts", "home"];
  await page.evaluate("document.dispatchEvent(new Event('visibilitychange'))");
  await page.locator("[data-theme=dark]").waitFor();
  await first.getByText("Contacts").waitFor();
});

test.each([
  ["menu", (page: Page) => page.getByRole("button", { name: "More" }).click()],
  [
    "menu of a right click",
    (page: Page) => page.getByRole("row").nth(1).click({ button: "right" }),
  ],
])("what is typed right after Ctrl+N arrives, although a %s was open", async (_, openMenu) => {
  const page = await openPage("", { viewport: { width: 1024, height: 700 } });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/contacts'");
  await openMenu(page);
  await page.getByRole("menu").waitFor();
  // On a slow computer, the menu gives back the focus only after the first key.
  await page.evaluate(() => {
    const { setTimeout } = window;
    const typed = new Promise((resolve) => addEventListener("input", resolve, { once: true }));
    const wait = (run: () => void, ms?: number) => (ms ? setTimeout(run, ms) : typed.then(run));
    window.setTimeout = wait as typeof setTimeout;
  });
  await page.keyboard.press("Control+n");
  const firstName = page.getByRole("dialog", { name: "New contact" }).getByLabel("First name");
  await firstName.waitFor();
  expect(await page.getByRole("menu").count()).toBe(0);
  await page.keyboard.type("Ada", { delay: 100 });
  expect(await firstName.inputValue()).toBe("Ada");
});

test('settings show "Saved" until the next change', async () => {
  const page = await openPage("");
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/settings/business'");
  const name = page.getByLabel("Business name");
  await name.fill("Quay");
  await page.getByRole("button", { name: "Save changes" }).click();
  const saved = page.getByRole("status").getByText("Saved", { exact: true });
  await saved.waitFor();
  await name.fill("Quay Joinery");
  await saved.waitFor({ state: "detached" });
});

test("a button stays under the pointer when it adds fields to its dialog", async () => {
  const page = await openPage("", { viewport: { width: 1280, height: 768 } });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/tasks/calendar'");
  await page.getByRole("button", { name: "Task", exact: true }).click();
  const dialog = page.getByRole("dialog");
  const meeting = dialog.getByRole("button", { name: "Meeting", exact: true });
  const before = await meeting.boundingBox();
  await meeting.click();
  await dialog.getByText("Location").waitFor();
  expect(await meeting.boundingBox()).toEqual(before);
});
