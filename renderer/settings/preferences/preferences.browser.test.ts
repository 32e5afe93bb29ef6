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

test("only what was changed is saved, and a time zone that missed the account can be saved again", async () => {
  const here: unknown[] = [];
  const sent: object[] = [];
  let isAway = true;
  let currencyAsked = 0;
  const page = await openPreferences({
    invoiceSettings: {
      get() {
        currencyAsked++;
        return { settings: { default_currency: "CAD" } };
      },
    },
    settings: { set: (...setting: unknown[]) => here.push(setting) },
    onboarding: {
      updateProfile(patch: { timezone?: string }) {
        if (patch.timezone && isAway) throw new Error("The service is away.");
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
  const askedBefore = currencyAsked;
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
  // Amounts are told in the money of where the shop is now.
  await expect.poll(() => currencyAsked).toBeGreaterThan(askedBefore);
  expect(here).toEqual([
    ["timezone", "America/Toronto"],
    ["confirm_deletes", "0"],
  ]);

  isAway = false;
  await page.getByText("You have unsaved changes.").waitFor();
  await save.click();
  await expect.poll(() => sent.at(-1)).toMatchObject({ timezone: "America/Toronto" });
  await page.getByText("You have unsaved changes.").waitFor({ state: "detached" });
});

test("kinds of notification switched quickly are saved one after the other", async () => {
  const asked: { off: string[]; answer: () => void }[] = [];
  // Switched off on another computer while this page was open.
  let stored: string[] = [];
  const page = await openPreferences({
    settings: {
      notifyKindsGet: () => stored,
      notifyKindsSet: (off: string[]) =>
        new Promise((resolve, reject) =>
          asked.push({
            off,
            answer() {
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
  stored = ["bookings"];
  await kind("Texts").click();
  await kind("Emails").click();
  await expect.poll(() => asked.map(({ off }) => off)).toEqual([["bookings", "texts"]]);
  asked[0]?.answer();
  await expect
    .poll(() => asked.map(({ off }) => off))
    .toEqual([
      ["bookings", "texts"],
      ["bookings", "texts", "emails"],
    ]);
  asked[1]?.answer();
  await page.getByText("That change wasn't saved. Try again.").waitFor();
  expect(await kind("Emails").getAttribute("aria-checked")).toBe("true");
  expect(await kind("Texts").getAttribute("aria-checked")).toBe("false");
});

test("the number for forwarded calls is saved with the rest, and leaving asks for it", async () => {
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
