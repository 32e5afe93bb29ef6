import { expect, test } from "vitest";
import type { QuotesReply } from "../../../domain/api/billing/quotes.ts";
import { billingAccount, line } from "../testing.ts";

test("only a draft quote can change, issuing gives it a number, and the list's sums are right", async () => {
  const { contact, service, call, quotePayload, quoted, quote } = await billingAccount();
  const body = quotePayload({ deposit_amount: "150" });
  const draft = await call<{ quote: { id: string } }>("POST", "/quotes", body);
  const { id } = draft.body.quote;
  expect(await quote(id)).toMatchObject({ number: null, deposit: { display: "100.00" } });
  // Nobody could pay this deposit.
  expect((await call("POST", `/quotes/${id}/issue`)).body.message).toContain("Connect Stripe");
  await call("PATCH", `/quotes/${id}`, quotePayload());
  const issue = () => call("POST", `/quotes/${id}/issue`);
  await Promise.all([issue(), issue()]);
  expect(await quote(id)).toMatchObject({ number: "QT-0001", status: "open" });
  expect((await call("PATCH", `/quotes/${id}`, quotePayload())).status).toBe(409);

  const accepted = await quoted({ valid_until: "2027-03-20" });
  await call("POST", `/quotes/${accepted.id}/accept`, { accepted_by_name: "Ada (by phone)" });
  await quoted({ valid_until: "2027-03-20", currency: "JPY" });
  service.setTime("2027-03-12T09:00:00Z");
  const list = async (query = "") => (await call<QuotesReply>("GET", `/quotes?${query}`)).body;
  expect(await list("status=expired")).toMatchObject({
    total: 1,
    quotes: [{ id, effective_status: "expired" }],
    open_value: { JPY: 100 },
    status_totals: { all: 3, open: 1, accepted: 1, expired: 1, draft: 0 },
  });
  expect(await list("q=tessier&status=open")).toMatchObject({ total: 1 });
  expect(await list("q=qt-0001")).toMatchObject({ total: 1, quotes: [{ id }] });
  // After a marriage, the customer is found by both names.
  await call("PATCH", `/contacts/${contact}`, { last_name: "Okafor" });
  for (const name of ["tessier", "okafor"]) expect((await list(`q=${name}`)).total).toBe(3);
  // The customer may accept by phone after the quote has expired.
  await call("POST", `/quotes/${id}/accept`, {});
  expect(await quote(id)).toMatchObject({ status: "accepted", accepted_via: "manual" });
});

test("the owner gets a task with what a customer answers online, but not for answers that they enter", async () => {
  const { account, contact, call, quoted, link, page } = await billingAccount();
  const ids = [await quoted(), await quoted(), await quoted(), await quoted()].map(({ id }) => id);
  const [accepted = "", declined = "", ...byPhone] = ids;
  for (const _ of ["pressed", "pressed twice"]) {
    await page(`${await link("quotes", accepted)}/accept`, { name: "Ada's assistant" });
    await page(`${await link("quotes", declined)}/decline`, { reason: "Too dear" });
  }
  await call("POST", `/quotes/${byPhone[0]}/accept`, {});
  await call("POST", `/quotes/${byPhone[1]}/decline`, {});
  const tasks = account.all("SELECT title, description, contact_id FROM tasks ORDER BY rowid");
  expect(tasks).toEqual([
    {
      title: "Ada Tessier accepted quote QT-0001 for USD 100.00",
      description: expect.stringContaining("Ada's assistant accepted it online."),
      contact_id: contact,
    },
    {
      title: "Ada Tessier declined quote QT-0002 for USD 100.00",
      description: "They wrote: “Too dear”",
      contact_id: contact,
    },
  ]);
});

test("a quote can be valid for years", async () => {
  const { quoted } = await billingAccount();
  expect(await quoted({ valid_until: "2099-12-31" })).toMatchObject({ effective_status: "open" });
});

test("a tax exempt customer's quote becomes an invoice without tax, even after the customer is deleted", async () => {
  const { call, contact, quoted, invoice } = await billingAccount();
  await call("POST", "/billing-profiles", { contact_id: contact, tax_exempt: true });
  const taxes = [{ id: "t1", name: "GST", rate: "5" }];
  const { id } = await quoted({ taxes, lines: [line({ tax_ids: ["t1"] })] });
  await call("POST", `/quotes/${id}/accept`, {});
  await call("DELETE", `/contacts/${contact}`);
  const { body } = await call<{ invoice_id: string }>("POST", `/quotes/${id}/convert`);
  expect((await invoice(body.invoice_id)).total.display).toBe("100.00");
});

test("an accepted quote becomes one invoice, and another one only after that draft is deleted", async () => {
  const { call, quoted, quote, invoice, issued } = await billingAccount();
  const { id } = await quoted({ notes: "Oak" });
  const convert = () => call<{ invoice_id: string }>("POST", `/quotes/${id}/convert`);
  expect((await convert()).status).toBe(409);
  await call("POST", `/quotes/${id}/accept`, {});
  const { invoice_id } = (await convert()).body;
  expect((await convert()).body.invoice_id).toBe(invoice_id);
  expect(await invoice(invoice_id)).toMatchObject({
    status: "draft",
    issue_date: "2027-03-01",
    due_date: "2027-03-31",
    notes: "Oak",
    total: { minor: 10000 },
  });
  await call("DELETE", `/invoices/${invoice_id}`);
  expect((await convert()).body.invoice_id).not.toBe(invoice_id);

  await call("DELETE", `/quotes/${id}?confirm_paid=false`);
  expect(await quote(id)).toMatchObject({ status: "void", number: "QT-0001" });
  expect((await issued()).number).toBe("INV-0001");
});
