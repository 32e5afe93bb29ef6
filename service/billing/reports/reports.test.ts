import { expect, test } from "vitest";
import type { AgingReport, RevenueReport, TaxReport } from "../../../domain/api/billing/reports.ts";
import { recordDeposit, recordPayment } from "../payments.ts";
import { quoteById } from "../quotes/quotes.ts";
import { billingAccount, line } from "../testing.ts";
import { invoicesCsv } from "./lists-csv.ts";

test("the reports agree exactly with the invoices", async () => {
  const { service, account, call, issued, draft, pay, credit, list } = await billingAccount();
  const taxes = [{ id: "t1", name: "GST", rate: "5" }];
  const lines = [line({ tax_ids: ["t1"] }), line({ unit_price: "50" })];
  const [late, yen, voided] = [
    await issued({ taxes, lines }),
    await issued({ currency: "JPY", lines: [line({ unit_price: "5000" })] }),
    await issued({ taxes, lines }),
  ];
  await draft({ taxes, lines });
  await pay(late.id, "55");
  await credit(late.id, "20", { tax_ids: ["t1"] });
  const mistake = await pay(yen.id, "1000", { received_at: "2027-03-05" });
  await call("DELETE", `/invoice-payments/${mistake.body.payment.id}`);
  const card = { method: "card", outside_id: "cs_1", amount_minor: 3000 } as const;
  account.write((tx) => {
    const { id } = recordPayment(tx, late.id, card);
    const refund = { method: "refund", outside_id: "re_1", amount_minor: -1000 } as const;
    recordPayment(tx, late.id, { ...refund, refunded_id: id });
  });
  await call("DELETE", `/invoices/${voided.id}`);

  await call("PATCH", `/contacts/${late.contact_id}`, { last_name: "Byron" });
  service.setTime("2027-04-20T09:00:00Z");
  const report = async <R>(path: string) =>
    (await call<R>("GET", `/invoices/reports/${path}`)).body;
  // 155.00 less 55.00, 21.00 and 20.00.
  const aging = await report<AgingReport>("aging");
  expect(aging.totals).toMatchObject([
    { currency: "JPY", display: { to_60: "5,000", current: "0", total: "5,000" } },
    { currency: "USD", display: { to_60: "59.00", total: "59.00" } },
  ]);
  expect((await list()).outstanding).toEqual({ JPY: 5000, USD: 5900 });
  expect(aging.invoices[0]).toMatchObject({ days_late: 36, customer: "Ada Tessier" });
  expect(aging.customers[0]).toMatchObject({ customer: "Ada Byron", contact_id: late.contact_id });
  await call("DELETE", `/contacts/${late.contact_id}`);
  const afterDeletion = await report<AgingReport>("aging");
  expect(afterDeletion.customers[0]).toMatchObject({ customer: "Ada Tessier", contact_id: null });

  const revenue = await report<RevenueReport>("revenue?from=2027-03-01&to=nonsense");
  expect(revenue.months).toEqual([
    {
      month: "2027-03",
      currency: "USD",
      payments: 2,
      display: { received: "85.00", refunded: "10.00", net: "75.00" },
    },
  ]);
  // The same amount as in the list of payments.
  expect(invoicesCsv(account)).toContain(",150.00,0.00,0.00,5.00,155.00,75.00,21.00,59.00");
  const tax = await report<TaxReport>("tax?from=2027-03-01&to=2027-03-31");
  expect(
    tax.rates.map(({ rate_percent, display }) => [rate_percent, ...Object.values(display)]),
  ).toEqual([
    [null, "5,000", "0", "0", "0"],
    [null, "50.00", "0.00", "0.00", "0.00"],
    ["5", "100.00", "5.00", "1.00", "4.00"],
  ]);
  expect((await report<TaxReport>("tax?from=2027-04-01")).rates).toEqual([]);
  expect((await call("GET", "/invoices/reports/constructor")).status).toBe(404);
});

test("two taxes with the same rate double neither the turnover nor a row of the report", async () => {
  const { account, call, issued } = await billingAccount();
  const taxes = [
    { id: "t1", name: "CGST", rate: "9" },
    { id: "t2", name: "SGST", rate: "9" },
  ];
  const both = ["t1", "t2"];
  const charges = [
    { label: "Delivery", amount: "20", tax_ids: both },
    { label: "Discount", amount: "-10", tax_ids: ["t1"] },
  ];
  const lines = [line({ tax_ids: both }), line({ tax_ids: ["t2"] }), line()];
  await issued({ currency: "INR", taxes, lines, charges });
  const { body } = await call<TaxReport>("GET", "/invoices/reports/tax");
  expect(body.rates.map(({ rate_percent, display }) => [rate_percent, display])).toEqual([
    [null, expect.objectContaining({ invoiced_net: "100.00" })],
    ["9", expect.objectContaining({ invoiced_net: "210.00", invoiced_tax: "29.70" })],
  ]);
  expect(invoicesCsv(account)).toContain("INR,300.00,20.00,-10.00,29.70,339.70");
});

test("in the spreadsheet, nothing is owed on a draft, even if it has a deposit", async () => {
  const { account, call, quoted } = await billingAccount();
  const { id } = await quoted();
  await call("POST", `/quotes/${id}/accept`, {});
  const deposit = { method: "card", outside_id: "cs_1", amount_minor: 2500 } as const;
  account.write((tx) => recordDeposit(tx, quoteById(tx, id), deposit));
  await call("POST", `/quotes/${id}/convert`);
  expect(invoicesCsv(account)).toMatch(/,draft,.*,100\.00,25\.00,0\.00,0\.00$/);
});
