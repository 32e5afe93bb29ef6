import { expect, test } from "vitest";
import type { NumberOffers } from "../../../domain/api/phone.ts";
import { openPage } from "../../testing/browser.ts";

test("numbers from a search with other filters aren't offered", async () => {
  const user = {
    id: "maya",
    email: "maya@example.test",
    onboarding_completed_at: "2026-01-05",
    country: "PT",
  };
  const capabilities = { SMS: true, MMS: true, voice: true };
  const offer = { phone_number: "+14165550177", locality: "Toronto", region: "ON", capabilities };
  const answers: ((offers: NumberOffers) => void)[] = [];
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      twilio: {
        balance: () => ({ available: true, balance: "12.3" }),
        numbers: { list: () => [] },
      },
      numbers: { search: () => new Promise((resolve) => answers.push(resolve)) },
    },
  });
  await page.getByText("Customize").waitFor();
  await page.evaluate("location.hash = '#/settings/twilio'");
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  await press("Buy a number");
  await page.getByText("For a number of another country").waitFor();
  await press("Search available numbers");
  await expect.poll(() => answers).toHaveLength(1);
  await page.getByText("Toll-free", { exact: true }).click();
  answers[0]?.({ country: "US", numbers: [offer] });
  await press("Search available numbers");
  await expect.poll(() => answers).toHaveLength(2);
  expect(await page.getByText("+1 416 555 0177").count()).toBe(0);
  answers[1]?.({ country: "US", numbers: [{ ...offer, phone_number: "+18885550177" }] });
  await page.getByText("+1 888 555 0177").waitFor();
});
