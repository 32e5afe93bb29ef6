import { expect, test } from "vitest";
import { Refusal } from "../core/refusal.ts";
import type { Tx } from "../core/store/account.ts";
import { recordRefund } from "./cards/refund-results.ts";
import { issueCreditNote, voidCreditNote } from "./credit-notes.ts";
import { createInvoice, invoiceById, issueInvoice, removeInvoice } from "./invoices.ts";
import {
  type NewPayment,
  type PaymentRow,
  paymentById,
  recordDeposit,
  recordPayment,
  refundable,
  reversePayment,
} from "./payments.ts";
import { convertQuote } from "./quotes/convert.ts";
import { acceptQuote, createQuote, issueQuote, quoteById } from "./quotes/quotes.ts";
import { invoiceBody, quoteBody } from "./request-schemas.ts";
import { billingAccount, line, seededRandom } from "./testing.ts";

const TAXES = ["5", "9.975", "13", "19", "20", "8", "0.5"];

test("a credit note for the rest closes an invoice exactly, after any payments, credits and refunds", async () => {
  const { account, contact, payload } = await billingAccount();
  const { upTo, pick } = seededRandom(7);

  function issueAny(tx: Tx): string {
    const digits = pick([0, 2, 3]);
    const price = () => (upTo(500_000) / 10 ** digits).toFixed(digits);
    const taxes = Array.from({ length: upTo(3) }, (_, i) => ({
      id: `t${i + 1}`,
      name: `Tax ${i}`,
      rate: pick(TAXES),
    }));
    const someTaxIds = () => taxes.flatMap(({ id }) => (upTo(5) > 0 ? [id] : []));
    const lines = Array.from({ length: 1 + upTo(12) }, () =>
      line({
        unit_price: price(),
        quantity: pick(["1", "3", "0.333333", "1.75"]),
        discount_percent: pick([null, null, "2.5", "10"]),
        tax_ids: someTaxIds(),
      }),
    );
    const charges = upTo(3) ? [] : [{ label: "Delivery", amount: price(), tax_ids: someTaxIds() }];
    const currency = { 0: "JPY", 2: "EUR", 3: "KWD" }[digits] as string;
    const body = payload({ contact_id: contact, currency, taxes, lines, charges });
    const id = createInvoice(tx, invoiceBody.parse(body));
    issueInvoice(tx, id);
    return id;
  }

  const credit = (tx: Tx, id: string, minor: number): string | undefined => {
    const { currency, taxes } = invoiceById(tx, id);
    const digits = { JPY: 0, EUR: 2, KWD: 3 }[currency] ?? 2;
    const amount = (minor / 10 ** digits).toFixed(digits);
    try {
      const tax_ids = taxes.map((tax) => tax.id);
      return issueCreditNote(tx, id, { amount, tax_ids, tax_rate: null, reason: "Late" });
    } catch (error) {
      if (error instanceof Refusal) return undefined;
      throw error;
    }
  };

  function changeAtRandom(tx: Tx, id: string): void {
    const undo: (() => void)[] = [];
    for (let steps = upTo(5); steps > 0; steps--) {
      const { balance_minor: owed } = invoiceById(tx, id);
      const part = 1 + upTo(Math.max(0, owed - 1));
      const what = upTo(3);
      if (what === 0 && owed > 0) {
        const paid = recordPayment(tx, id, { method: "cash", amount_minor: part });
        undo.push(() => reversePayment(tx, paid.id));
      } else if (what === 1 && owed > 0) {
        const note = credit(tx, id, part);
        if (note) undo.push(() => voidCreditNote(tx, note));
      } else if (what === 2) {
        const paid = recordPayment(tx, id, { method: "card", amount_minor: part });
        const back = { method: "refund", refunded_id: paid.id } as const;
        recordPayment(tx, id, { ...back, amount_minor: -(1 + upTo(part - 1)) });
      } else undo.splice(upTo(undo.length), 1)[0]?.();
    }
  }

  const unpaid: string[] = [];
  for (let batch = 0; batch < 20; batch++) {
    account.write((tx) => {
      for (let n = 0; n < 100; n++) {
        const id = issueAny(tx);
        if (n % 2) changeAtRandom(tx, id);
        const { balance_minor, total_minor, tax_minor, taxed } = invoiceById(tx, id);
        if (balance_minor === 0) continue;
        const rates = taxed.reduce((sum, { rate }) => sum + Number(rate ?? 0), 0);
        const isWhole = balance_minor === total_minor;
        const net = isWhole ? total_minor - tax_minor : balance_minor / (1 + rates / 100);
        credit(tx, id, Math.round(net));
        const after = invoiceById(tx, id);
        if (after.balance_minor > 0) unpaid.push(`${JSON.stringify(after)}`);
      }
    });
  }
  expect(unpaid).toEqual([]);
  const wrong = account.all(
    `SELECT n.id FROM credit_notes n, json_each(n.taxed) t GROUP BY n.id
     HAVING min(t.value ->> 'tax') < 0 OR n.total_minor < sum(t.value ->> 'tax')`,
  );
  expect(wrong).toEqual([]);
});

test("what was paid for a quote counts on its latest invoice, whatever was voided, refunded or reversed before", async () => {
  const { account, quotePayload } = await billingAccount();
  const { upTo, pick } = seededRandom(11);

  /** Returns what the customer has paid, less what went back. */
  function changeAtRandom(tx: Tx, quoteId: string): number {
    const paidIds: string[] = [];
    let received = 0;
    function pay(record: (payment: NewPayment) => PaymentRow): void {
      const amount_minor = 1 + upTo(12_000);
      const how = pick([{ method: "card", reference: "cs_1" }, { method: "cheque" }] as const);
      paidIds.push(record({ ...how, amount_minor }).id);
      received += amount_minor;
    }
    function giveBack(payment: PaymentRow): void {
      const left = refundable(tx, payment);
      if (left <= 0) return;
      const minor = payment.method === "card" ? 1 + upTo(left - 1) : left;
      if (payment.method === "card") recordRefund(tx, payment, { amount_minor: -minor });
      else reversePayment(tx, payment.id);
      received -= minor;
    }

    const quote = quoteById(tx, quoteId);
    if (upTo(1)) pay((payment) => recordDeposit(tx, quote, payment));
    for (let steps = 3 + upTo(12); steps > 0; steps--) {
      const id = convertQuote(tx, quoteId);
      const isDraft = invoiceById(tx, id).status === "draft";
      const what = upTo(4);
      if (what === 0 && paidIds.length > 0) giveBack(paymentById(tx, pick(paidIds)));
      else if (what === 1) removeInvoice(tx, id, true);
      else if (isDraft) issueInvoice(tx, id);
      else pay((payment) => recordPayment(tx, id, payment));
    }
    return received;
  }

  const wrong: unknown[] = [];
  account.write((tx) => {
    for (let n = 0; n < 300; n++) {
      const id = createQuote(tx, quoteBody.parse(quotePayload()));
      issueQuote(tx, id, () => null);
      acceptQuote(tx, id, { accepted_by_name: null, accepted_via: "manual" });
      const received = changeAtRandom(tx, id);
      const { paid_minor, balance_minor, total_minor } = invoiceById(tx, convertQuote(tx, id));
      const owed = Math.max(0, total_minor - received);
      if (paid_minor !== received || balance_minor !== owed) {
        wrong.push({ n, received, paid_minor, balance_minor });
      }
    }
  });
  expect(wrong).toEqual([]);
});
