import { expect, test } from "vitest";
import { openPage } from "../../testing/browser.ts";

test("the editor says that a company has no address, and keeps its text while the user adds one", async () => {
  const bakery = { id: "b", name: "Bakery", city: null };
  let addresses_json = "[]";
  const user = {
    id: "u",
    email: "maya@shop.test",
    display_name: "Maya",
    onboarding_completed_at: "2026-01-01T00:00:00Z",
  };
  const page = await openPage("?again#/invoices/new", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      contacts: { pick: () => [] },
      companies: { pick: () => [bakery], get: () => ({ ...bakery, addresses_json }) },
      billingProfiles: { find: () => null },
    },
  });
  const customer = page.getByRole("combobox", { name: "Customer" });
  await customer.fill("bakery");
  await customer.press("Enter");
  await page.getByRole("combobox", { name: "Item" }).fill("Oak shelf");
  await page.getByRole("link", { name: "Add its address" }).click();
  await page.waitForURL(/companies\/b$/);
  // The browser's address changes before the company's page is shown.
  await customer.waitFor({ state: "detached" });
  addresses_json = '[{"street":"1 Main St"}]';
  await page.goBack();
  await expect.poll(() => customer.inputValue()).toBe("Bakery");
  expect(await page.getByRole("combobox", { name: "Item" }).inputValue()).toBe("Oak shelf");
  await expect.poll(() => page.getByText("has no address").count()).toBe(0);
});
