import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { newDataDir, signedUpPage, signUp, startProgram } from "../../../main/app/testing.ts";

const goTo = (page: Page, route: string) => page.evaluate(`location.hash = "#${route}"`);
const total = (page: Page) => page.getByLabel("Total", { exact: true });

test("an invoice can be written by keyboard, survives a crash, keeps a colleague's changes, and can be issued", async () => {
  const dataDir = newDataDir();
  const first = startProgram(dataDir);
  let page = await first.page();
  const before = `
    await api.invoiceSettings.update({ default_currency: "CAD", currencies: { USD: "0.5" }, before: {} });
    const { id: company_id } = await api.companies.create({ name: "Moretti Wine Bar" });
    await api.companies.create({ name: "Bakery" });
    await api.contacts.create({ first_name: "Ada", email: "ada@moretti.test", company_id });
    await api.billingProfiles.create({ company_id, currency: "CAD", payment_terms_days: 14 });
    const work = { company_id, rate: "80" };
    await api.timeEntries.create({ ...work, description: "Fitting", duration: "1:00" });
    const started_at = new Date(Date.now() - 3 * 86_400_000).toISOString();
    await api.timeEntries.create({ ...work, description: "Measuring", duration: "0:30", started_at });
  `;
  await signUp(page, before);

  // Invoices need the name and address of the business first.
  await goTo(page, "/invoices/new");
  await page.getByRole("link", { name: "Add business details" }).click();
  await page.getByLabel("Business name").fill("Okafor Joinery");
  await page.getByLabel("Address").fill("4 Mill Lane\nGuelph");
  await page.getByRole("button", { name: "Save changes" }).click();
  await expect.poll(() => page.getByText("You have unsaved changes.").count()).toBe(0);
  await page.evaluate(`Promise.all([
    api.invoiceSettings.taxPresetsPut({
      presets: [{ name: "HST 13%", rate: "13", is_default: true }],
      before: {},
    }),
    api.invoiceItems.create({
      name: "Oak shelf", description: null, base_currency: "CAD", unit_price: "64",
      default_tax_rate: null, prices: {},
    }),
  ])`);

  await goTo(page, "/invoices/new");
  await page.getByRole("combobox", { name: "Customer" }).focus();
  await page.keyboard.type("bakery");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Clear" }).click();
  // The company comes before its employees.
  await page.keyboard.type("moretti");
  await page.keyboard.press("Enter");
  await page.getByText("Billing profile: CAD · 14-day terms").waitFor();
  await page.getByRole("combobox", { name: "Item" }).focus();
  await page.keyboard.type("oak");
  for (const key of ["ArrowDown", "Enter", "Tab", "Tab"]) await page.keyboard.press(key);
  await page.keyboard.type("2,5");
  await page.getByText("Qty: Write it with a point and no commas, such as 1.5").waitFor();
  await page.keyboard.press("Control+a");
  await page.keyboard.type("2");
  await expect.poll(() => total(page).textContent()).toBe("CAD 144.64");
  first.process.kill();
  await first.ended;

  page = await startProgram(dataDir).page();
  await page.getByRole("heading", { name: /Maya$/ }).waitFor();
  await goTo(page, "/invoices/new");
  await expect.poll(() => total(page).textContent()).toBe("CAD 144.64");
  await page.getByRole("button", { name: "Add unbilled time" }).press("Enter");
  await page.getByRole("button", { name: "Add 2 entries · 1h 30m" }).press("Enter");
  await expect.poll(() => total(page).textContent()).toBe("CAD 280.24");
  // Another customer gets neither the worked time nor the terms of the former one.
  const customer = page.getByRole("combobox", { name: "Customer" });
  await customer.fill("bakery");
  await page.getByRole("option", { name: /Bakery/ }).press("Enter");
  await page.getByText("2 lines of worked time came off: it wasn't for Bakery.").waitFor();
  await expect.poll(() => total(page).textContent()).toBe("CAD 144.64");
  await customer.fill("moretti");
  await customer.press("Enter");
  await page.getByRole("button", { name: "Add unbilled time" }).press("Enter");
  await page.getByRole("button", { name: "Add 2 entries · 1h 30m" }).press("Enter");
  await expect.poll(() => total(page).textContent()).toBe("CAD 280.24");
  // The price of a saved item is converted. The price of worked time isn't, because nobody has agreed to it.
  await page.getByRole("combobox", { name: "Currency" }).fill("usd");
  await expect.poll(() => total(page).textContent()).toBe("USD 72.32");
  await page.keyboard.press("Control+s");
  // Names the earliest work, because that is the first line.
  await page.getByText('Set a price on "Measuring" — it came from time').waitFor();
  await page.getByRole("combobox", { name: "Currency" }).fill("cad");
  // A typed date that can't be read isn't replaced by the former one, also if it is saved at once.
  const due = page.getByRole("combobox", { name: "Due date" });
  await due.fill("31st Decmber");
  await page.keyboard.press("Control+s");
  await page.getByRole("dialog", { name: "Pick a date" }).waitFor();
  await due.fill("31st of December 2027");
  await page.keyboard.press("Control+s");
  await page.waitForURL(/invoices\/(?!new)[^/]+$/);

  const id = page.url().split("/").at(-1);
  expect(await page.evaluate(`api.invoices.get("${id}")`)).toMatchObject({
    due_date: "2027-12-31",
  });
  await goTo(page, `/invoices/${id}/edit`);
  await page.getByLabel("Notes to the customer").fill("Mine");
  await page.evaluate(`(async () => {
    const { contact_id, company_id, currency, issue_date, due_date, updated_at, taxes, lines } =
      await api.invoices.get("${id}");
    await api.invoices.update("${id}", {
      contact_id, company_id, currency, issue_date, due_date, updated_at, taxes, charges: [],
      notes: "Theirs", terms: "Net 14",
      lines: lines.map(({ name, description, quantity, unit_price, tax_ids, discount_percent }) => ({
        item_id: null, name, description, quantity, unit_price: unit_price.display, tax_ids,
        discount_percent, discount_amount: null, time_entry_id: null,
      })),
    });
  })()`);
  await page.getByRole("button", { name: "Save and issue" }).click();
  await page.getByText("Somebody else has changed this to “Theirs”. Save again to keep").waitFor();
  expect(await page.getByLabel("Terms and conditions").inputValue()).toBe("Net 14");
  await page.getByRole("button", { name: "Save and issue" }).click();
  await page.waitForURL(/invoices\/[^/]+$/);
  expect(await page.evaluate(`api.invoices.get("${id}")`)).toMatchObject({
    number: "INV-0001",
    notes: "Mine",
    terms: "Net 14",
    total: { display: "280.24" },
  });

  // Without saved taxes, the next document has those of the last invoice.
  await page.evaluate(`api.invoiceSettings.taxPresetsPut({ presets: [], before: {} })`);
  await goTo(page, "/quotes/new");
  await expect.poll(() => page.getByLabel("HST rate").inputValue()).toBe("13");
});

test("an item brings its tax, a missing price is noticed, and the page says what was paid", async () => {
  const page = await signedUpPage();
  await page.evaluate(`(async () => {
    const business = { business_name: "Okafor Repairs", business_address: "4 Mill Lane" };
    await api.invoiceSettings.update({ ...business, default_currency: "EUR", before: {} });
    await api.companies.create({ name: "Bakery" });
    await api.invoiceItems.create({
      name: "Brake rotor", description: null, base_currency: "EUR", unit_price: "100",
      default_tax_rate: "23", prices: {},
    });
  })()`);
  await goTo(page, "/invoices/new");
  await page.getByRole("combobox", { name: "Customer" }).fill("bakery");
  await page.getByRole("option", { name: "Bakery" }).click();
  const item = page.getByRole("combobox", { name: "Item" });
  await item.fill("rotor");
  await page.getByRole("option", { name: "Brake rotor" }).click();
  await expect.poll(() => total(page).textContent()).toBe("EUR 123.00");
  await page.getByRole("button", { name: "Add charge" }).click();
  await page.keyboard.type("Delivery");
  await page.getByLabel("Amount of Delivery").fill("10");
  await expect.poll(() => total(page).textContent()).toBe("EUR 135.30");

  // Enter takes the typed word, not the item that is offered.
  await page.getByRole("button", { name: "Add line" }).click();
  await page.keyboard.type("rotor");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Save and issue" }).click();
  await page.getByText("Issue it without a price for “rotor”?").waitFor();
  await page.getByRole("button", { name: "Keep editing" }).click();

  // An invoice below zero is refused without a question about money that was paid.
  await page.getByRole("button", { name: "Add discount" }).click();
  await page.getByLabel("Amount of Discount").fill("500");
  await page.getByRole("button", { name: "Save draft" }).click();
  await page.getByRole("button", { name: "Issue invoice" }).click();
  await page.getByText("Bill only what they owe, and pay back the rest.").waitFor();

  await page.getByRole("button", { name: "Edit" }).click();
  await page.getByLabel("Discount", { exact: true }).hover();
  await page.getByRole("button", { name: "Remove charge" }).last().click();
  await page.getByRole("button", { name: "Save and issue" }).click();
  await page.getByRole("button", { name: "Issue it" }).click();
  await page.getByText("Outstanding").waitFor();
  const id = page.url().split("/").at(-1);
  await page.evaluate(`(async () => {
    await api.creditNotes.issue("${id}", { amount: "100", tax_ids: ["t1"], reason: "Late" });
    await api.invoices.recordPayment("${id}", {
      amount: "12.30", method: "cash", received_at: "2027-01-02", send_receipt: false,
    });
  })()`);
  await goTo(page, "/invoices");
  await page.getByRole("heading", { name: "Billing" }).waitFor();
  await goTo(page, `/invoices/${id}`);
  await page.getByText("Nothing is owed").waitFor();
  await page.getByText("EUR 12.30 paid").waitFor();
});
