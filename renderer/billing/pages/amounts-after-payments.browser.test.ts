import { expect, test } from "vitest";
import { newDataDir, signUp, startProgram } from "../../../main/app/testing.ts";
import { mailSink } from "../../../service/core/mail/testing.ts";

test("the invoice, the lists and the customer's page show the same amounts after payments, reversals and credit notes", async () => {
  const { url, mails } = await mailSink();
  const env = { HALVERY_SMTP_URL: url, HALVERY_MAIL_FROM: "post@hub.test" };
  const page = await startProgram(newDataDir(), { env }).page();
  const year = new Date().getFullYear();
  const before = `
    const details = { business_name: "Maya", business_address: "Quay 1", default_currency: "KWD" };
    await api.invoiceSettings.update(details);
    const contact = await api.contacts.create({ 
      first_name: "Ada", last_name: "Tessier", email: "ada@tessier.test",
    });
    const taxes = [{ id: "t1", name: "VAT", rate: "5" }];
    const line = {
      item_id: null, name: "Oak table", description: null, quantity: "1", unit_price: "1000",
      tax_ids: ["t1"], discount_percent: null, discount_amount: null,
    };
    const common = {
      contact_id: contact.id, company_id: null, currency: "KWD", issue_date: "2026-01-02",
      notes: null, terms: null, taxes, charges: [],
    };
    const invoice = await api.invoices.create({
      ...common, due_date: "2026-01-09", lines: [{ ...line, time_entry_id: null }], sync_time: true,
    });
    const quote = await api.quotes.create({
      ...common, issue_date: "${year}-01-01", valid_until: "${year + 1}-12-31", lines: [line], deposit_percent: "", deposit_amount: "",
    });
    return { contact: contact.id, invoice: invoice.id, quote: quote.id };
  `;
  const ids = await signUp<Record<"contact" | "invoice" | "quote", string>>(page, before);
  const go = (route: string) => page.evaluate(`location.hash = "#/${route}"`);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const pressInDialog = (name: string) =>
    page.getByRole("dialog").getByRole("button", { name }).click();

  await go(`invoices/${ids.invoice}`);
  await button("Issue invoice").press("Enter");
  // The issue date has passed, so the program asks whether to date the invoice today.
  await page.getByLabel("Leave it dated Jan 2, 2026").check();
  await pressInDialog("Issue invoice");
  await button("Send invoice").press("Enter");
  await page.getByLabel("Subject").fill("Your table");
  const ready = { hasText: "Send invoice" };
  await page.getByRole("dialog").locator("button:enabled", ready).waitFor();
  await page.keyboard.press("Enter");
  await page.getByText("Invoice sent from Halvery’s address.").waitFor();
  await button("Send again").waitFor();
  const [mail] = await mails();
  expect(mail).toMatchObject({
    subject: "Your table",
    to: [{ address: "ada@tessier.test" }],
    attachments: [{ filename: "Invoice INV-0001.pdf" }],
  });
  const amount = page.getByLabel("Amount (KWD)");
  await expect.poll(() => amount.inputValue()).toBe("1050.000");
  await amount.fill("50.125");
  await page.getByLabel("Email a receipt").uncheck();
  await amount.press("Enter");
  await page.getByText("− KWD 50.125").waitFor();
  await button("Reverse").click();
  await pressInDialog("Reverse payment");
  await expect.poll(() => amount.inputValue()).toBe("1050.000");
  await amount.fill("40");
  await page.getByLabel("Email a receipt").uncheck();
  await amount.press("Enter");
  await page.getByText("− KWD 40.000").waitFor();
  await button("Issue credit").click();
  await page.getByLabel("Amount before tax (KWD)").fill("10");
  await page.getByLabel("Reason").fill("Late");
  await page.keyboard.press("Enter");
  await page.getByText("− KWD 10.500").waitFor();
  // 1050, minus a payment of 40, minus a credit note of 10 with its tax.
  await expect.poll(() => amount.inputValue()).toBe("999.500");

  for (const [route, text] of [
    ["invoices", /Outstanding · KWD999\.5001 overdue/],
    ["billing/reports", /Ada Tessier.*999\.500/],
    [`contacts/${ids.contact}`, /Outstanding999\.500 KWD1 overdue/],
    ["dashboard", /Owed to you999\.500 KWD · 1 late/],
  ] as const) {
    await go(route);
    await expect.poll(() => page.getByRole("main").textContent()).toMatch(text);
  }

  await go(`invoices/${ids.invoice}`);
  await button("Void").click();
  await pressInDialog("Void invoice");
  await pressInDialog("Cancel");
  await button("Void").click();
  await pressInDialog("Void invoice");
  await pressInDialog("Void anyway");
  await page.getByText("Nothing is owed on a voided invoice.").waitFor();
  await go("invoices");
  await page.getByText("Nothing outstanding").waitFor();

  await go(`quotes/${ids.quote}`);
  await button("Issue quote").click();
  await button("Mark accepted").click();
  await page.getByLabel("Who said yes").fill("Ada (by phone)");
  await page.keyboard.press("Enter");
  await page.getByText(/^Ada \(by phone\) on .* \(marked by you\)/).waitFor();
  await button("Create invoice").click();
  await page.getByRole("heading", { name: "Draft invoice" }).waitFor();
  await page.getByText("KWD 1,050.000").waitFor();
});
