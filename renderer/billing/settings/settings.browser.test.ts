import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { Bridge } from "../../../bridge/contract/index.ts";
import { registerDealsHandlers } from "../../../main/ipc/deals.ts";
import { registerRecentlyDeletedHandlers } from "../../../main/ipc/records/recently-deleted.ts";
import { testDesktop } from "../../../main/ipc/testing.ts";
import { takeNumber } from "../../../service/billing/numbers.ts";
import type { Account, Tx } from "../../../service/core/store/account.ts";
import { noteNumbersSetBack } from "../../../service/core/store/restored.ts";
import { openPage } from "../../testing/browser.ts";

/** Opens a section of the settings, connected to the real service. */
async function openSection(
  route: string,
  prepare: (tx: Tx) => void = () => {},
): Promise<{ page: Page; api: Bridge; account: Account }> {
  const { api, client } = await testDesktop(registerDealsHandlers, registerRecentlyDeletedHandlers);
  client.account.write(prepare);
  const { deals, dashboard, documents, invoiceItems, invoiceSettings } = api;
  const { recentlyDeleted, stripeConnect } = api;
  const user = { id: "maya", email: "maya@shop.test", onboarding_completed_at: "2026-01-05" };
  const page = await openPage("", {
    api: {
      auth: { getActiveSession: () => ({ user }) },
      settings: { getAll: () => ({}), get: () => null, set: () => {} },
      ...{ deals, dashboard, documents, invoiceItems, invoiceSettings },
      ...{ recentlyDeleted, stripeConnect },
    } as never,
  });
  await page.getByRole("navigation", { name: "Places" }).getByRole("link").first().waitFor();
  await page.evaluate(`location.hash = "#/settings/${route}"`);
  return { page, api, account: client.account };
}

const waitUntilSaved = (page: Page) =>
  expect.poll(() => page.getByText("You have unsaved changes.").count()).toBe(0);

test("a list of tax numbers replaces the single one, and only a picture can become the logo", async () => {
  const { page, api } = await openSection("business");
  const choose = (name: string, mimeType: string, content: string, encoding?: "base64") =>
    page
      .getByLabel("Logo", { exact: true })
      .setInputFiles({ name, mimeType, buffer: Buffer.from(content, encoding) });
  await choose("logo.webp", "image/webp", "-");
  await page.getByText("Use a PNG or JPG. Other formats").waitFor();
  await choose("logo.png", "image/png", "no picture");
  await page.getByText("This is no picture that can be shown.").waitFor();
  expect((await api.invoiceSettings.get()).settings.logo_url).toBeNull();
  await choose("logo.png", "image/png", DOT, "base64");
  await page.getByRole("button", { name: "Replace" }).waitFor();
  expect((await api.invoiceSettings.get()).settings.logo_url).toMatch(/^\/images\//);

  await page.getByLabel("Tax / VAT id").fill("123 RT0001");
  await page.getByRole("button", { name: "Add a tax number" }).click();
  expect(await page.getByLabel("Tax / VAT id").count()).toBe(0);
  // Blank rows are left out.
  await page.getByRole("button", { name: "Add a tax number" }).click();
  await page.getByRole("button", { name: "Save changes" }).click();
  await waitUntilSaved(page);
  expect(await api.invoiceSettings.taxNumbersGet()).toEqual([
    { label: "Tax #", number: "123 RT0001" },
  ]);
});

/** A picture of one red pixel. */
const DOT =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAIAAACQd1PeAAAADElEQVR4nGP4z8AAAAMBAQDJ/pLvAAAAAElFTkSuQmCC";

test("all tabs are saved together, without undoing the number of an invoice that was issued meanwhile", async () => {
  const { page, api, account } = await openSection("invoicing");
  await page.getByText("Links to your invoices open on this computer only").waitFor();
  await page.getByRole("textbox", { name: "How to pay" }).fill("By transfer");
  await page.getByRole("link", { name: "Currencies" }).click();
  await page.getByRole("button", { name: "Add a currency" }).click();
  await page.keyboard.type("eur");
  await page.getByLabel(/^What one \w+ buys$/).fill("0,73");
  await page.getByText("Write it with a point and no commas, such as 0.73").waitFor();
  await page.getByRole("button", { name: "Save changes" }).click();
  await page.getByText("Not saved yet: something has to be put right.").waitFor();
  await page.getByLabel(/^What one \w+ buys$/).fill("0.73");

  await api.invoiceSettings.update({ default_currency: "CAD", next_number: 41, before: {} });
  account.write((tx) => takeNumber(tx, "invoice"));
  await page.getByRole("button", { name: "Save changes" }).click();
  await waitUntilSaved(page);
  expect(await api.invoiceSettings.get()).toMatchObject({
    settings: { payment_instructions: "By transfer" },
    numbering: { next_number: 42 },
    currencies: [{ currency: "EUR", rate: "0.73", is_manual: true }],
  });
  await page.getByRole("link", { name: "Numbering & defaults" }).click();
  await page.getByText("INV-0042").waitFor();
  await page.getByLabel("Next number").fill("7");
  await page.getByRole("button", { name: "Save changes" }).click();
  await page.getByText("The next number can't be lower than 42").waitFor();
});

test("after older records were restored, saving the page confirms the next invoice number", async () => {
  const { page, api } = await openSection("invoicing?tab=numbering", noteNumbersSetBack);
  await page.getByText("Where do your invoice numbers go on?").waitFor();
  await page.getByRole("button", { name: "Save changes" }).click();
  await page.getByText("Where do your invoice numbers go on?").waitFor({ state: "detached" });
  const { numbering } = await api.invoiceSettings.get();
  expect(numbering).toMatchObject({ next_number: 1, is_unsure: false });
});

test("saved items and tax rates are saved separately, and one tax is the default", async () => {
  const { page, api } = await openSection("invoicing?tab=items");
  await page.getByRole("button", { name: "New item" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button", { name: "Save item" }).click();
  await dialog.getByText("An item needs a name.").waitFor();
  await dialog.getByLabel("Name").fill("Site visit");
  await dialog.getByLabel("Base currency").fill("cad");
  await dialog.getByLabel("Base price").fill("120");
  await dialog.getByRole("button", { name: "Add a currency" }).click();
  await dialog.getByLabel("Currency", { exact: true }).fill("bbd");
  await dialog.getByLabel("Price", { exact: true }).fill("200");
  await dialog.getByRole("button", { name: "Save item" }).click();
  await page.getByText("CAD 120 · BBD 200").waitFor();

  for (const [name, rate] of [
    ["HST", "13"],
    ["GST", "5"],
  ]) {
    await page.getByRole("button", { name: "Add a tax rate" }).click();
    await page.getByLabel("Tax name").last().fill(`${name}`);
    await page.getByLabel(`${name} rate`).fill(`${rate}`);
  }
  await page.getByLabel("Default").last().check();
  await page.getByRole("button", { name: "Save tax rates" }).click();
  await expect
    .poll(() => api.invoiceSettings.taxPresetsGet())
    .toEqual([
      { name: "HST", rate: "13", is_default: false },
      { name: "GST", rate: "5", is_default: true },
    ]);
});

test("a click that leaves a field of the reminders counts, too", async () => {
  const { page, api } = await openSection("invoicing?tab=email");
  await page.getByLabel("Days after the due date").fill("5");
  await page.getByText("Send payment reminders automatically").click();
  await expect
    .poll(() => api.invoiceSettings.remindersGet())
    .toEqual({ enabled: true, days: [5], before: [] });
});

test("a colleague's changes stay, and if both have changed the same, the user decides", async () => {
  const { page, api } = await openSection("invoicing");
  const { invoiceItems, invoiceSettings } = api;
  const body = { name: "Chair", description: null, base_currency: "CAD", default_tax_rate: null };
  const chair = await invoiceItems.create({ ...body, unit_price: "80", prices: {} });
  await page.getByRole("link", { name: "Saved items" }).click();
  await page.getByRole("button", { name: "Edit" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Description").fill("Oak");
  const price = (unit_price: string) =>
    invoiceItems.update(chair.id, { ...body, unit_price, prices: {}, before: {} });
  await price("95");
  await dialog.getByRole("button", { name: "Save item" }).click();
  await page.getByText("Oak · CAD 95").waitFor();

  await page.getByRole("button", { name: "Edit" }).click();
  await dialog.getByLabel("Base price").fill("90");
  await price("99");
  await dialog.getByRole("button", { name: "Save item" }).click();
  await dialog.getByText("Somebody else has changed the same meanwhile: “99”").waitFor();
  expect(await invoiceItems.get(chair.id)).toMatchObject({ unit_price: "99" });
  await dialog.getByRole("button", { name: "Save item" }).click();
  await page.getByText("CAD 90").waitFor();

  const [vat, low] = [
    { name: "VAT", rate: "20", is_default: true },
    { name: "Low", rate: "7", is_default: false },
  ];
  await page.getByRole("button", { name: "Add a tax rate" }).click();
  await page.getByLabel("Tax name").fill("Low");
  await page.getByLabel("Low rate").fill("7");
  await invoiceSettings.taxPresetsPut({ presets: [vat], before: {} });
  await page.getByRole("button", { name: "Save tax rates" }).click();
  await expect.poll(() => invoiceSettings.taxPresetsGet()).toEqual([vat, low]);
});

test("a saved item is deleted without a question, and comes back with its prices", async () => {
  const { page, api } = await openSection("invoicing");
  const body = { name: "Chair", description: null, base_currency: "CAD", default_tax_rate: null };
  const prices = { USD: "70" };
  const chair = await api.invoiceItems.create({ ...body, unit_price: "80", prices });
  await page.getByRole("link", { name: "Saved items" }).click();
  await page.getByRole("button", { name: "Delete Chair" }).click();
  await page.getByText("No saved items yet").waitFor();
  await page.getByRole("button", { name: "Undo" }).click();
  await page.getByText("USD 70").waitFor();
  expect(await api.invoiceItems.list()).toEqual([chair]);
});
