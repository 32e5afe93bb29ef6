import { expect, test } from "vitest";
import { openPage, type StubApi } from "../../testing/browser.ts";

const maya = {
  id: "maya",
  email: "maya@example.test",
  first_name: "Maya",
  role: "home_services",
  timezone: "Europe/Berlin",
  country: "CA",
  onboarding_completed_at: "2026-01-05",
};

async function openPreferences(api: StubApi) {
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user: maya }) },
      ...api,
      settings: {
        getAll: () => ({}),
        get: () => null,
        set: () => {},
        notifyKindsGet: () => [],
        ...(api.settings as StubApi),
      },
    },
  });
  await page.getByRole("navigation", { name: "Places" }).getByRole("link").first().waitFor();
  await page.evaluate("location.hash = '#/settings/general'");
  return page;
}

test("only changed fields are saved, and a time zone that couldn't be saved in the account can be saved again", async () => {
  const savedHere: unknown[] = [];
  const sent: object[] = [];
  let isOffline = true;
  let currencyLoads = 0;
  const page = await openPreferences({
    invoiceSettings: {
      get() {
        currencyLoads++;
        return { settings: { default_currency: "CAD" } };
      },
    },
    settings: { set: (...setting: unknown[]) => savedHere.push(setting) },
    onboarding: {
      updateProfile(patch: { timezone?: string }) {
        if (patch.timezone && isOffline) throw new Error("The service is away.");
        sent.push(patch);
        return { ...maya, ...patch };
      },
    },
  });
  const save = page.getByRole("button", { name: "Save changes" });

  const replyTo = page.getByLabel("Email", { exact: true });
  await replyTo.fill("maya@shop");
  await save.click();
  await page.getByText("Your reply-to address is not an email address.").waitFor();
  await replyTo.fill("");
  await page.getByLabel("First name").fill(" May ");
  await page.getByLabel("Last name").fill("Okafor");
  await page.getByLabel("Country").selectOption("Germany");
  await page.reload();
  await page.getByRole("navigation", { name: "Places" }).getByRole("link").first().waitFor();
  await page.evaluate("location.hash = '#/settings/general'");
  await page.getByRole("switch", { name: "Confirm before deletes" }).click();
  await page.getByRole("button", { name: "Time zone: Europe/Berlin" }).click();
  await page.keyboard.type("toronto");
  await page.keyboard.press("Enter");
  const loadsBefore = currencyLoads;
  await save.click();
  await page.getByText("Time zone changed on this device only.").waitFor();
  await expect
    .poll(() => sent)
    .toEqual([
      {
        first_name: "May",
        last_name: "Okafor",
        country: "DE",
        before: { first_name: "Maya", last_name: "", country: "CA" },
      },
    ]);
  // Moving to another country may change the currency, so it is loaded again.
  await expect.poll(() => currencyLoads).toBeGreaterThan(loadsBefore);
  expect(savedHere).toEqual([
    ["timezone", "America/Toronto"],
    ["confirm_deletes", "0"],
  ]);

  isOffline = false;
  await page.getByText("You have unsaved changes.").waitFor();
  await save.click();
  await expect.poll(() => sent.at(-1)).toMatchObject({ timezone: "America/Toronto" });
  await page.getByText("You have unsaved changes.").waitFor({ state: "detached" });
});

test("quick changes to the kinds of notifications are saved one after the other", async () => {
  const requests: { off: string[]; reply: () => void }[] = [];
  let stored: string[] = [];
  const page = await openPreferences({
    settings: {
      notifyKindsGet: () => stored,
      notifyKindsSet: (off: string[]) =>
        new Promise((resolve, reject) =>
          requests.push({
            off,
            reply() {
              if (off.includes("emails")) return reject(new Error("Away"));
              stored = off;
              resolve(off);
            },
          }),
        ),
    },
  });
  const kind = (name: string) => page.getByRole("switch", { name, exact: true });
  await kind("Bookings").waitFor();
  // Another computer turns off bookings while this page is open.
  stored = ["bookings"];
  await kind("Texts").click();
  await kind("Emails").click();
  await expect.poll(() => requests.map(({ off }) => off)).toEqual([["bookings", "texts"]]);
  requests[0]?.reply();
  await expect
    .poll(() => requests.map(({ off }) => off))
    .toEqual([
      ["bookings", "texts"],
      ["bookings", "texts", "emails"],
    ]);
  requests[1]?.reply();
  await page.getByText("That change wasn't saved. Try again.").waitFor();
  expect(await kind("Emails").getAttribute("aria-checked")).toBe("true");
  expect(await kind("Texts").getAttribute("aria-checked")).toBe("false");
});

test('"Save changes" also saves the forwarding number, and the page asks before it is discarded', async () => {
  let mobile: string | null = null;
  const page = await openPreferences({
    voice: {
      getMobileFallback: () => mobile,
      getCallForwardingEnabled: () => true,
      setMobileFallback(change: { mobile_fallback_number: string }) {
        mobile = change.mobile_fallback_number;
      },
    },
    voicemail: {
      getTranscriptionEnabled: () => true,
      getCallRecordingEnabled: () => false,
      getCallTranscriptionEnabled: () => false,
    },
  });
  await page.getByLabel("Forward calls to").fill("+14165550123");
  await page.getByRole("link", { name: "Appearance" }).click();
  await page.getByRole("button", { name: "Keep editing" }).click();
  await page.getByRole("button", { name: "Save changes" }).click();
  await page.getByText("Forwarding number updated.").waitFor();
  expect(mobile).toBe("+14165550123");
  await page.getByText("You have unsaved changes.").waitFor({ state: "detached" });
});
