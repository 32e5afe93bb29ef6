import { expect, test } from "vitest";
import type { Invoice } from "../../domain/api/billing/invoices.ts";
import type { InvoiceSettingsReply } from "../../domain/api/billing/settings.ts";
import { recordDeposit } from "./payments.ts";
import { quoteById } from "./quotes/quotes.ts";
import { billingAccount, line } from "./testing.ts";

const GST = { id: "t1", name: "GST", rate: "5" };
const QST = { id: "t2", name: "QST", rate: "9.975" };

test("an issued invoice never changes, while a draft follows changes of customer and account", async () => {
  const { call, contact, draft, issued, invoice } = await billingAccount();
  await call("PATCH", "/invoice-settings", { business_name: "Oak & Co" });
  const item = { name: "Chair", description: null, base_currency: "USD", unit_price: "80" };
  const saved = await call<{ item: { id: string } }>("POST", "/invoice-items", {
    ...item,
    default_tax_rate: null,
    prices: {},
  });
  const lines = [line({ item_id: saved.body.item.id, unit_price: null, name: "" })];
  const [before, open] = [await issued({ lines }), await draft({ lines })];
  expect(before).toMatchObject({
    number: "INV-0001",
    customer_name: "Ada Tessier",
    business: { name: "Oak & Co" },
    total: { minor: 8000, display: "80.00" },
  });

  await call("PATCH", `/contacts/${contact}`, { last_name: "Okafor" });
  await call("PATCH", "/invoice-settings", { business_name: "Ash & Co" });
  await call("PATCH", `/invoice-items/${saved.body.item.id}`, {
    ...item,
    unit_price: "90",
    default_tax_rate: null,
    prices: {},
  });
  expect(await invoice(before.id)).toEqual(before);
  expect(await invoice(open.id)).toMatchObject({
    number: null,
    customer_name: "Ada Okafor",
    business: { name: "Ash & Co" },
    total: { minor: 8000 },
  });
  await call("DELETE", `/contacts/${contact}`);
  expect(await invoice(before.id)).toEqual(before);
});

test("each number is used once and without gaps, even after errors and crashes", async () => {
  const { service, call, account, draft, issued } = await billingAccount();
  const drafts = await Promise.all([draft(), draft(), draft(), draft({ lines: [] })]);
  const issue = ({ id }: Invoice) =>
    call<{ invoice: Invoice }>("POST", `/invoices/${id}/issue`).then(({ body }) => body.invoice);
  const issued3 = await Promise.all([...drafts.slice(0, 3), drafts[0] as Invoice].map(issue));
  const numbers = issued3.map(({ number }) => number);
  expect(numbers[3]).toBe(numbers[0]);
  expect([...new Set(numbers)].sort()).toEqual(["INV-0001", "INV-0002", "INV-0003"]);

  // A refused request and a crash: neither takes a number.
  expect((await call("POST", `/invoices/${drafts[3]?.id}/issue`)).status).toBe(409);
  account.connection.raw.exec(
    "CREATE TRIGGER broken BEFORE INSERT ON activity BEGIN SELECT RAISE(ABORT, 'killed'); END",
  );
  const next = await draft();
  expect((await call("POST", `/invoices/${next.id}/issue`)).status).toBe(500);
  account.connection.raw.exec("DROP TRIGGER broken");
  service.restart();
  expect((await issue(next)).number).toBe("INV-0004");

  await call("DELETE", `/invoices/${next.id}`);
  expect((await issued()).number).toBe("INV-0005");
});

test("an old draft can get the date of its issue, with as many days to pay", async () => {
  const { service, call, draft } = await billingAccount();
  const { id } = await draft();
  service.setTime("2027-04-05T09:00:00Z");
  const today = { issue_date: "2027-04-05" };
  const { body } = await call<{ invoice: Invoice }>("POST", `/invoices/${id}/issue`, today);
  expect(body.invoice).toMatchObject({ ...today, due_date: "2027-04-19", number: "INV-0001" });
});

test("taxes, discounts and charges are the same as in the editor, and exempt customers pay no tax", async () => {
  const { call, contact, draft, issued, invoice, link, page } = await billingAccount();
  const fields = {
    taxes: [GST, QST],
    lines: [
      line({ unit_price: "10.05", quantity: "3", tax_ids: ["t1", "t2"], discount_percent: "10" }),
      line({ unit_price: "5", tax_ids: ["t1"] }),
    ],
    charges: [{ label: "Delivery", amount: "-1.50", tax_ids: [] }],
  };
  const taxed = await draft(fields);
  // 27.13 + 5.00 − 1.50, with 1.36 + 0.25 and 2.71 in taxes.
  expect(taxed).toMatchObject({
    subtotal: { minor: 3213 },
    tax: { minor: 432 },
    tax_breakdown: [
      { name: "GST", tax: { minor: 161 } },
      { name: "QST", tax: { minor: 271 } },
    ],
    total: { minor: 3495 },
    lines: [{ net: { minor: 2713 } }, { net: { minor: 500 } }],
  });
  await call("POST", "/billing-profiles", { contact_id: contact, tax_exempt: true });
  const exempt = await issued(fields);
  expect(exempt).toMatchObject({ total: { minor: 3063 }, tax: { minor: 0 }, taxes: [GST, QST] });
  expect((await page(await link("invoices", exempt.id))).text).not.toContain("Taxed");
  // The earlier draft changes, too.
  expect(await invoice(taxed.id)).toMatchObject({
    total: { minor: 3063 },
    balance: { minor: 3063 },
  });
});

test.each([
  [{ lines: [line({ unit_price: "1.234,5" })] }, "Line 1 unit price is not an amount such as"],
  [{ lines: [line(), line({ quantity: "1e15" })] }, "Line 2 quantity is not a number such as 1.5."],
  [{ lines: [line({ quantity: "1000000000000000" })] }, "Line 1 quantity is more than can be"],
  [{ lines: [line({ quantity: "999999999", unit_price: "9999999999" })] }, "This comes to more"],
  [{ issue_date: "2206-03-01", due_date: "2206-03-15" }, "Issue date has a year that can't be"],
  [{ due_date: "2027-02-28" }, "Due date is before the date of issue."],
  [{ due_date: "2072-03-15" }, "Due date is years after the date of issue."],
  [{ taxes: [{ ...GST, rate: "100.5" }] }, "Tax 1 rate is not a percentage from 0 to 100"],
  [{ lines: [line({ item_id: "gone", unit_price: null })] }, "This saved item is no longer there."],
  [{ contact_id: "nobody" }, "Contact is no longer there."],
])("%j is refused with a clear message", async (fields, message) => {
  const { call, payload, list } = await billingAccount();
  const { status, body } = await call("POST", "/invoices", payload(fields));
  expect(status).toBeGreaterThanOrEqual(400);
  expect(body.message).toContain(message);
  expect((await list()).total).toBe(0);
});

test("nothing is issued under a date more than a year ahead", async () => {
  const { call, draft, invoice } = await billingAccount();
  const { id } = await draft();
  const issue = call("POST", `/invoices/${id}/issue`, { issue_date: "2072-03-01" });
  expect(await issue).toMatchObject({ status: 400, body: { field: "issue_date" } });
  expect((await invoice(id)).status).toBe("draft");
});

test("if two people edit the same draft, the second one is refused", async () => {
  const { service, call, draft, payload } = await billingAccount();
  const { id, updated_at } = await draft();
  service.setTime(1000);
  const save = (notes: string) => call("PATCH", `/invoices/${id}`, payload({ notes, updated_at }));
  expect((await save("Mine")).status).toBe(200);
  expect(await save("Yours")).toMatchObject({
    status: 409,
    body: { error: "CHANGED", present: { notes: "Mine" } },
  });
  // The first save, whose reply was lost, is repeated.
  expect((await save("Mine")).status).toBe(200);
});

test("the activity log and events name the invoice's customer", async () => {
  const { account, call, contact, issued, pay } = await billingAccount();
  const { id } = await issued();
  await pay(id, "100");
  await call("DELETE", `/invoices/${id}?confirm_paid=true`);
  const log = account.all(
    `SELECT action, metadata ->> 'contact_id' AS contact, metadata ->> 'number' AS number
     FROM activity WHERE entity_type = 'invoice' ORDER BY rowid`,
  );
  const about = { contact, number: "INV-0001" };
  expect(log).toEqual([
    { action: "invoice_issued", ...about },
    { action: "payment_recorded", ...about },
    { action: "invoice_voided", ...about },
  ]);
  const events = account.all("SELECT name FROM events WHERE entity_id = ? ORDER BY rowid", id);
  expect(events.map(({ name }) => name)).toEqual([
    "invoice.issued",
    "invoice.paid",
    "payment.recorded",
    "invoice.voided",
  ]);
});

test("a list of unpaid invoices can begin with the most overdue one", async () => {
  const { issued, draft, list } = await billingAccount();
  const later = await issued({ due_date: "2027-03-20" });
  const sooner = await issued({ due_date: "2027-03-02" });
  await draft({ due_date: "2027-03-01" });
  const idsOf = async (query: string) => (await list(query)).invoices.map(({ id }) => id);
  expect(await idsOf("outstanding=true&due_first=true")).toEqual([sooner.id, later.id]);
  expect(await idsOf("outstanding=true&due_first=true&limit=1")).toEqual([sooner.id]);
});

test("a list can begin with the invoice that was changed last", async () => {
  const { issued, pay, list, service } = await billingAccount();
  const old = await issued({ issue_date: "2027-01-05", due_date: "2027-02-05" });
  const recent = await issued({});
  await pay(recent.id, "100");
  service.setTime(1_000);
  await pay(old.id, "100");
  const { invoices, total } = await list("status=paid&changed_first=true&limit=1");
  expect([invoices.map(({ id }) => id), total]).toEqual([[old.id], 2]);
});

test("a new document starts with the taxes of the last issued invoice that has any and isn't void", async () => {
  const { call, draft, issued } = await billingAccount();
  const taxed = { taxes: [GST], lines: [line({ tax_ids: ["t1"] })] };
  // All lines of the new document would carry both.
  const otherRate = { id: "t2", name: "VAT", rate: "20" };
  // Older invoices may have charged two rates of one tax.
  const sameTax = { ...GST, id: "t3", rate: "15" };
  const lines = [line({ tax_ids: ["t1", "t3"] }), line({ tax_ids: ["t2"] })];
  await issued({ taxes: [GST, otherRate, sameTax], lines });
  const voided = await issued({ ...taxed, taxes: [{ ...GST, rate: "7" }] });
  await call("DELETE", `/invoices/${voided.id}`);
  await issued();
  await draft({ ...taxed, taxes: [{ ...GST, rate: "9" }] });
  const { body } = await call<InvoiceSettingsReply>("GET", "/invoice-settings");
  expect(body.last_taxes).toEqual([GST]);
});

test("after an invoice with only the reduced rate, a new document starts with the usual one", async () => {
  const { call, issued } = await billingAccount();
  const usual = { id: "t1", name: "VAT", rate: "19" };
  const reduced = { id: "t2", name: "VAT", rate: "7" };
  await issued({ taxes: [usual, reduced], lines: [line({ tax_ids: ["t2"] })] });
  const { body } = await call<InvoiceSettingsReply>("GET", "/invoice-settings");
  expect(body.last_taxes).toEqual([usual]);
});

test("an invoice for less than the deposit creates a task for the rest", async () => {
  const { account, call, contact, quoted, payload, ledger } = await billingAccount();
  const quote = await quoted();
  await call("POST", `/quotes/${quote.id}/accept`, {});
  account.write((tx) =>
    recordDeposit(tx, quoteById(tx, quote.id), { method: "card", amount_minor: 5_000 }),
  );
  const { invoice_id } = (await call<{ invoice_id: string }>("POST", `/quotes/${quote.id}/convert`))
    .body;
  await call("PATCH", `/invoices/${invoice_id}`, payload({ lines: [line({ unit_price: "30" })] }));
  await call("POST", `/invoices/${invoice_id}/issue`);
  expect((await ledger(invoice_id)).overpaid?.display).toBe("20.00");
  expect(account.all("SELECT title, contact_id FROM tasks")).toEqual([
    { title: "Give USD 20.00 back, or settle it with Ada Tessier", contact_id: contact },
  ]);

  // All of it counts on the next invoice, so nothing is to be given back.
  await call("DELETE", `/invoices/${invoice_id}?confirm_paid=true`);
  expect(account.get("SELECT count(*) AS n FROM tasks WHERE completed_at IS NULL")).toEqual({
    n: 0,
  });
});
