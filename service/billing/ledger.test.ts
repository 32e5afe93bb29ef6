import { expect, test } from "vitest";
import { Refusal } from "../core/refusal.ts";
import type { Tx } from "../core/store/account.ts";
import { issueCreditNote, voidCreditNote } from "./credit-notes.ts";
import { createInvoice, invoiceById, issueInvoice } from "./invoices.ts";
import { recordPayment, reversePayment } from "./payments.ts";
import { invoiceBody } from "./request-schemas.ts";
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
