import { rmSync } from "node:fs";
import { expect, test } from "vitest";
import { dataDesktop } from "../io/testing.ts";
import { registerBillingHandlers } from "./billing.ts";
import { loseReplies } from "./testing.ts";

const day = new Date().toISOString().slice(0, 10);

const line = {
  item_id: null,
  name: "Table",
  description: null,
  quantity: "1",
  unit_price: "1234.5",
  tax_ids: [],
  discount_percent: null,
  discount_amount: null,
  time_entry_id: null,
};

const draftFor = (company_id: string) => ({
  contact_id: null,
  company_id,
  currency: "USD",
  issue_date: "2027-03-01",
  due_date: "2027-03-31",
  notes: null,
  terms: null,
  taxes: [],
  lines: [line],
  charges: [],
  sync_time: true as const,
});

const inCash = { method: "cash", received_at: "2027-03-02", send_receipt: false } as const;

test("a payment or credit note whose reply was lost is stored only once", async () => {
  const { api, client, service } = await dataDesktop(registerBillingHandlers);
  const { body } = await client.call<{ company: { id: string } }>("POST", "/companies", {
    name: "Oak & Co",
  });
  const { id, updated_at, total } = await api.invoices.create(draftFor(body.company.id));
  await api.invoices.issue(id, { updated_at, total_minor: total.minor });
  const payment = { ...inCash, amount: "100", balance: total.minor };
  let isDown = true;
  loseReplies(service, ({ method }) => isDown && method === "POST");
  const requests = [
    () => api.invoices.recordPayment(id, payment),
    () => api.creditNotes.issue(id, { amount: "50", reason: "Late", tax_ids: [], tax_rate: null }),
  ];
  for (const send of requests) await expect(send()).rejects.toMatchObject({ code: "NETWORK" });
  isDown = false;
  for (const send of requests) await send();
  const { balance } = await api.invoices.get(id);
  expect(balance.minor).toBe(total.minor - 15_000);
});

test("invoices can be created, issued, paid, exported and voided", async () => {
  const { api, client, saved, opened } = await dataDesktop(registerBillingHandlers);
  const { body } = await client.call<{ company: { id: string } }>("POST", "/companies", {
    name: "=SUM(A1), Inc",
  });
  const { id, updated_at, total } = await api.invoices.create(draftFor(body.company.id));
  const shown = { updated_at, total_minor: total.minor };
  // A colleague has changed the price since.
  await expect(api.invoices.issue(id, { ...shown, total_minor: 1 })).rejects.toMatchObject({
    code: "CHANGED",
  });
  expect(await api.invoices.issue(id, shown)).toMatchObject({ number: "INV-0001" });
  await api.invoices.recordPayment(id, { ...inCash, amount: "1,000", reference: "@home" });
  const { invoices } = await api.invoices.list({ outstanding: true, q: "sum" });
  expect(invoices).toEqual([await api.invoices.get(id)]);

  await api.export.billingCsv("invoices");
  await api.export.billingCsv("payments");
  await api.export.reportCsv("aging");
  const lines = (name: string) => saved.get(`halvery-${name}-${day}.csv`)?.split("\r\n");
  expect(lines("invoices")?.[0]).toMatch(/^\ufeffNumber,/);
  expect(lines("invoices")?.[1]).toBe(
    `INV-0001,partially paid,"'=SUM(A1), Inc",2027-03-01,2027-03-31,USD,1234.50,0.00,0.00,0.00,1234.50,1000.00,0.00,234.50`,
  );
  expect(lines("payments")?.[1]).toBe(
    `2027-03-02,INV-0001,"'=SUM(A1), Inc",Cash,'@home,1000.00,USD`,
  );
  expect(lines("owed-by-age")).toHaveLength(2);
  await api.export.billingCsv("payments", "comma");
  await api.export.reportCsv("aging", "", "", "comma");
  expect([lines("payments")?.[1], lines("owed-by-age")?.[1]]).toEqual([
    "2027-03-02;INV-0001;'=SUM(A1), Inc;Cash;'@home;1000,00;USD",
    expect.stringMatching(/^'=SUM\(A1\), Inc;INV-0001;2027-03-31;\d*;234,50;USD$/),
  ]);

  expect(await api.invoices.openSavedPdf()).toEqual({ ok: false });
  expect(await api.quotes.savePdf("nobody")).toMatchObject({ ok: false, code: "NOT_FOUND" });
  const path = "/home/Invoice INV-0001.pdf";
  expect(await api.invoices.savePdf(id, "INV-0001")).toEqual({ ok: true, path });
  expect(saved.get("Invoice INV-0001.pdf")).toMatch(/^%PDF/);
  await api.invoices.openSavedPdf();
  const credit = { amount: "10", tax_ids: [], tax_rate: null, reason: "Late" };
  const { credit_note } = await api.creditNotes.issue(id, credit);
  await api.creditNotes.openPdf(credit_note.id);
  expect(opened).toEqual([
    "file:///home/Invoice%20INV-0001.pdf",
    expect.stringMatching(/^file:.*Credit%20note\.pdf$/),
  ]);
  rmSync(new URL(".", opened[1]), { recursive: true });

  expect(await api.invoices.delete(id)).toMatchObject({ code: "INVOICE_HAS_PAYMENTS" });
  expect(await api.invoices.delete(id, { confirmPaid: true })).toEqual({ ok: true });
  expect((await api.invoices.get(id)).status).toBe("void");
});
