import { expect, test } from "vitest";
import { openPage } from "../../testing/browser.ts";

test("a calendar is only connected after the user has confirmed whose it is", async () => {
  const answered: string[] = [];
  let arrivals: object[] = [];
  const answerWith = (answer: string) => (id: string) => {
    arrivals = arrivals.slice(1);
    answered.push(`${answer} ${id}`);
    return { ok: true };
  };
  const status = () => ({
    configured: true,
    connected: answered.includes("accept own"),
    email: "maya@shop.test",
  });
  const page = await openPage("", {
    api: {
      auth: {
        getActiveSession: () => ({
          user: { id: "maya", email: "maya@shop.test", onboarding_completed_at: "2026-01-05" },
        }),
        arrivals: () => ({ ok: true, arrivals }),
        acceptArrival: answerWith("accept"),
        refuseArrival: answerWith("refuse"),
      },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      googleCalendar: { status },
    },
  });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/settings/googleCalendar'");
  await page.getByRole("button", { name: "Connect Google Calendar" }).waitFor();
  const what = "Connect this calendar";
  arrivals = [
    { id: "theirs", what, whose: "eve@evil.test" },
    { id: "own", what, whose: "maya@shop.test" },
  ];
  await page.evaluate("window.dispatchEvent(new Event('focus'))");
  await page.getByText("It belongs to eve@evil.test.").waitFor();
  await page.getByRole("button", { name: "No", exact: true }).click();
  await page.getByText("It belongs to maya@shop.test.").waitFor();
  await page.getByRole("button", { name: "Yes, connect" }).click();
  await page.getByText("active").first().waitFor();
  expect(answered).toEqual(["refuse theirs", "accept own"]);
});
