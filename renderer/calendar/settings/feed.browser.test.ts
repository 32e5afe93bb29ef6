import { expect, test } from "vitest";
import { openPage } from "../../testing/browser.ts";

test("the calendar link can be created, replaced after a question, and turned off", async () => {
  let made = 0;
  const reply = (url: string | null) => ({ url, reach: "this computer" });
  const page = await openPage("", {
    api: {
      auth: {
        getActiveSession: () => ({
          user: { id: "maya", email: "maya@shop.test", onboarding_completed_at: "2026-01-05" },
        }),
      },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      calendarFeed: {
        get: () => reply(null),
        create: () => reply(`http://127.0.0.1/calendar/${++made}.ics`),
        remove: () => reply(null),
      },
    },
  });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/settings/googleCalendar'");
  const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
  const link = page.getByLabel("Calendar link");

  await press("Make a calendar link");
  expect(await link.inputValue()).toContain("/1.ics");
  await page.getByText("This link works on this computer only.", { exact: false }).waitFor();
  await press("New link");
  await press("Cancel");
  expect(await link.inputValue()).toContain("/1.ics");
  await press("New link");
  await press("New link");
  await page.getByText("New link made").waitFor();
  expect(await link.inputValue()).toContain("/2.ics");
  await press("Turn off");
  await press("Turn off");
  await page.getByText("Make a calendar link").waitFor();
});
