import { expect, test } from "vitest";
import { insert } from "../core/store/account.ts";
import { documentById, draftFields } from "./documents.ts";
import { moveDeposits, recordDeposit, recordPayment } from "./payments.ts";
import { readDraft } from "./read-draft.ts";
import { invoiceBody } from "./request-schemas.ts";
import { type StoredQuote, toColumns } from "./rows.ts";
import { billingAccount, line } from "./testing.ts";

test.each([
  ["JPY", 0, "5000"],
  ["USD", 2, "50.00"],
  ["KWD", 3, "5.000"],
])(
  "in %s, ledger, invoice, list and sums agree after each step",
  async (currency, digits, half) => {
    const { call, issued, invoice, ledger, list, pay, credit } = await billingAccount();
    const unit = 10 ** digits;
    const total = Number(half) * 2 * unit;
    const { id } = await issued({ currency, lines: [line({ unit_price: String(total / unit) })] });
    const { id: other } = await issued({ currency });

    const check = async (status: string, paid: number, overpaid = 0) => {
      const owed = status === "void" ? 0 : Math.max(0, total - paid);
      const reply = await invoice(id);
      expect(reply).toMatchObject({
        status,
        amount_paid: { minor: paid },
        balance: { minor: owed },
      });
      const { payments, ...rest } = await ledger(id);
      const counted = payments.filter(({ reversed }) => !reversed);
      expect(counted.reduce((sum, { amount }) => sum + amount.minor, 0)).toBe(paid);
      expect(rest.overpaid?.minor ?? 0).toBe(overpaid);
      const { invoices, outstanding, status_totals } = await list();
      expect(invoices.find((invoice) => invoice.id === id)).toEqual(reply);
      const others = (await invoice(other)).balance.minor;
      expect(outstanding).toEqual({ [currency]: owed + others });
      expect(status_totals.outstanding).toBe(owed > 0 ? 2 : 1);
    };

    await check("issued", 0);
    const first = (await pay(id, half)).body.payment.id;
    await check("partially_paid", total / 2);
    const note = (await credit(id, half)).body.credit_note;
    await check("paid", total);
    await pay(id, half);
    await check("paid", total * 1.5, total / 2);
    for (let time = 0; time < 2; time++) await call("DELETE", `/invoice-payments/${first}`);
    await check("paid", total);
    for (let time = 0; time < 2; time++) await call("DELETE", `/credit-notes/${note.id}`);
    await check("partially_paid", total / 2);
    expect((await call("DELETE", `/invoices/${id}`)).body.error).toBe("INVOICE_HAS_PAYMENTS");
    await call("DELETE", `/invoices/${id}?confirm_paid=true`);
    await check("void", total / 2, total / 2);
    expect((await pay(id, half)).status).toBe(409);
  },
);

test("a payment counts once if the request is repeated, or the provider reports it again", async () => {
  const { account, issued, invoice, pay } = await billingAccount();
  const { id } = await issued();
  const [one, again] = [
    await pay(id, "10", { request_id: "a" }),
    await pay(id, "10", { request_id: "a" }),
  ];
  expect(again.body).toEqual(one.body);
  const card = {
    method: "card",
    amount_minor: 2000,
    outside_id: "cs_1",
    reference: "cs_1",
  } as const;
  for (let time = 0; time < 2; time++) account.write((tx) => recordPayment(tx, id, card));
  expect((await invoice(id)).amount_paid.display).toBe("30.00");
});

test("credit notes for one tax after the other close the invoice exactly", async () => {
  const { issued, invoice, credit } = await billingAccount();
  const cheap = line({ unit_price: "0.03", tax_ids: ["t1"] });
  const taxes = [{ id: "t1", name: "VAT", rate: "19" }];
  const { id, total } = await issued({ taxes, lines: [cheap, cheap, line()] });
  expect(total.display).toBe("100.08");
  expect((await credit(id, "0.06", { tax_ids: ["t1"] })).body.credit_note.total).toBe("0.07");
  expect((await credit(id, "100")).body.credit_note.total).toBe("100.01");
  expect((await invoice(id)).status).toBe("paid");
});

test.each([
  "GST",
  // The user has typed the rate into the name.
  "GST 5%",
])(
  "a credit note takes the invoice's tax “%s” along, and never more than is owed",
  async (name) => {
    const { issued, invoice, credit } = await billingAccount();
    const taxes = [{ id: "t1", name, rate: "5" }];
    const { id } = await issued({ taxes, lines: [line({ tax_ids: ["t1"] })] });
    expect((await credit(id, "100.10", { tax_ids: ["t1"] })).status).toBe(409);
    const { body } = await credit(id, "10", { tax_ids: ["t1"] });
    expect(body.credit_note).toMatchObject({
      number: "CN-0001",
      total: "10.50",
      tax_breakdown: [{ label: "GST 5%", tax: "0.50" }],
    });
    expect((await invoice(id)).balance.display).toBe("94.50");
  },
);

test("writing an invoice off is no payment, and starts no workflow", async () => {
  const { account, issued, invoice, credit, pay, link, page } = await billingAccount();
  const pageText = async (id: string) => (await page(await link("invoices", id))).text;
  const [off, paid] = [await issued(), await issued()];
  await credit(off.id, "100");
  await pay(paid.id, "60");
  await credit(paid.id, "40");
  expect((await invoice(off.id)).status).toBe("paid");
  expect(await pageText(off.id)).toContain("Nothing is owed on this invoice.");
  expect(await pageText(paid.id)).toContain("This invoice is paid. Thank you.");
  const events = account.all("SELECT entity_id AS id FROM events WHERE name = 'invoice.paid'");
  expect(events).toEqual([{ id: paid.id }]);
});

test("the log says that an invoice is paid in full only if no credit note settled a part", async () => {
  const { account, issued, credit, pay } = await billingAccount();
  const { id } = await issued();
  await credit(id, "40");
  await pay(id, "60");
  await pay((await issued()).id, "100");
  const settled = account.all(
    "SELECT metadata ->> 'settled' AS settled FROM activity WHERE action = 'payment_recorded' ORDER BY rowid",
  );
  expect(settled).toEqual([{ settled: null }, { settled: 1 }]);
});

test.each(["0", "-5", "1.234,5", "abc", ""])("the payment %j is refused", async (amount) => {
  const { issued, pay, ledger } = await billingAccount();
  const { id } = await issued();
  expect(await pay(id, amount)).toMatchObject({ status: 400, body: { field: "amount" } });
  expect((await ledger(id)).payments).toEqual([]);
});

test("a quote's deposit counts on its invoice, and on the next one if that draft is deleted", async () => {
  const { account, call, payload, draft, invoice } = await billingAccount();
  const body = invoiceBody.parse(payload());
  const quote = account.write((tx) => {
    const fields = { ...draftFields(tx, readDraft(tx, body)), valid_until: "2027-04-01" };
    const id = insert(tx, "quotes", toColumns(fields));
    return documentById<StoredQuote>(tx, "quotes", id);
  });
  const card = { method: "card", amount_minor: 2500, outside_id: "cs_1" } as const;
  account.write((tx) => recordDeposit(tx, quote, card));
  for (const { id } of [await draft(), await draft()]) {
    account.write((tx) => moveDeposits(tx, quote.id, id));
    account.write((tx) => recordDeposit(tx, quote, card));
    expect(await invoice(id)).toMatchObject({ status: "draft", balance: { display: "75.00" } });
    await call("DELETE", `/invoices/${id}`);
  }
});

test.each(["0207-03-02", "2206-03-02", "2072-03-02"])(
  "a payment can't be dated %s",
  async (received_at) => {
    const { issued, pay, ledger } = await billingAccount();
    const { id } = await issued();
    expect(await pay(id, "100", { received_at })).toMatchObject({
      status: 400,
      body: { field: "received_at" },
    });
    expect((await ledger(id)).payments).toEqual([]);
  },
);

test("if two people enter the same payment, the second one is told that it is recorded", async () => {
  const { issued, pay, ledger } = await billingAccount();
  const { id, balance } = await issued();
  const seen = { balance: balance.minor };
  expect((await pay(id, "60", seen)).status).toBe(201);
  const second = await pay(id, "60", seen);
  expect(second.body).toMatchObject({ error: "CHANGED", present: { balance: 4000 } });
  expect((await ledger(id)).payments).toHaveLength(1);
  expect((await pay(id, "60", { balance: 4000 })).status).toBe(201);
});
