import { expect, test } from "vitest";
import type { BillingProfile, SavedItem } from "../../../domain/api/billing/saved.ts";
import { invoicePayload, problemIn } from "./payload.ts";
import { type Pricing, shownPrice, totalsOf } from "./pricing.ts";
import { changedDefaults } from "./setup.ts";
import { withoutTax, withTax, withTaxesOf } from "./tax-changes.ts";
import { namedTaxes, taxesWithout } from "./taxes.ts";
import { newCharge, newLine, newValues } from "./values.ts";

const GST = { id: "t1", name: "GST", rate: "5" };
const QST = { id: "t2", name: "QST", rate: "9.975" };

test.each([
  [
    ["5", "7", "12"],
    ["GST 5%", "PST 7%"],
    ["GST", "PST"],
    [["t1"], ["t2"], ["t1", "t2"]],
  ],
  [["13", "0", ""], ["GST 5%"], ["Tax"], [["t1"], [], []]],
  [
    ["5", "7"],
    ["GST 5%", "GST 7%"],
    ["GST 5%", "GST 7%"],
    [["t1"], ["t2"]],
  ],
])("the rates %j of an older document become named taxes", (rates, presets, names, carried) => {
  const found = namedTaxes(
    rates.map((tax_rate) => ({ tax_rate })),
    presets.map((name) => ({ name, rate: name.replace(/\D/g, ""), is_default: false })),
  );
  expect(found.taxes.map(({ name }) => name)).toEqual(names);
  expect(found.carried).toEqual(carried);
});

test.each([
  ["14.975", []],
  ["5", ["t2"]],
  ["0", ["t1", "t2"]],
  ["8", null],
  [null, null],
])("a saved item with the tax rate %s is not charged %j", (rate, untaxed) => {
  expect(taxesWithout(rate, [GST, QST])).toEqual(untaxed);
});

test("lines and charges change with the taxes of their document", () => {
  const all = newCharge({ key: "all", taxes: ["t1"] });
  const none = newCharge({ key: "none" });
  const start = newValues({
    taxes: [GST],
    charges: [all, none],
    lines: [newLine({ untaxed: ["t1"] })],
  });
  const more = { ...start, ...withTax(start, { name: "PST 7%", rate: "7 %" }) };
  expect(more.taxes[1]).toEqual({ id: "t2", name: "PST", rate: "7" });
  expect(more.charges.map(({ taxes }) => taxes)).toEqual([["t1", "t2"], []]);
  expect(withoutTax(more, "t1").lines?.[0]?.untaxed).toEqual([]);
  const quebec = withTaxesOf(more, [
    ["GST", "5"],
    ["QST", "9.975"],
  ]);
  expect(quebec.lines?.[0]?.untaxed).toEqual([]);
  expect(quebec.charges?.map(({ taxes }) => taxes)).toEqual([["t1", "t2"], []]);
});

const board: SavedItem = {
  id: "board",
  name: "Board",
  description: null,
  base_currency: "CAD",
  unit_price: "100",
  default_tax_rate: null,
  prices: [{ currency: "EUR", unit_price: "80" }],
};
const pricing = (currency: string, rate?: string): Pricing => ({
  items: [board],
  currency,
  base: "CAD",
  rates: { [currency]: rate },
});

test.each([
  ["CAD", undefined, "100", "100"],
  ["EUR", "0.6", "80", "80"],
  // The service calculates this price from the exchange rate that is sent along.
  ["USD", "0.73", "73.00", null],
])("a saved item in %s at %s costs %s", (currency, rate, shown, sent) => {
  const line = newLine({ item: "board", price: null });
  const values = newValues({ currency, lines: [line, newLine({ price: "5" })] });
  const prices = pricing(currency, rate);
  expect(shownPrice(line, prices)).toBe(shown);
  const { lines, exchange_rate } = invoicePayload(values, prices);
  expect(lines.map(({ unit_price }) => unit_price)).toEqual([sent]);
  expect(exchange_rate).toBe(rate);
});

test("worked time has no price in another currency", () => {
  const timeRate = { currency: "CAD", price: "90.00" };
  const line = newLine({ name: "Visit", price: null, timeEntry: "e", timeRate });
  expect(shownPrice(line, pricing("CAD"))).toBe("90.00");
  expect(shownPrice(line, pricing("USD", "0.73"))).toBe("");
});

const complete = newValues({
  customer: { kind: "contact", id: "c", name: "Ada" },
  currency: "CAD",
  taxes: [GST],
  lines: [newLine({ name: "Stairs", price: "1000" })],
});

test.each([
  [{ customer: null }, "Choose who this invoice is for."],
  [{ lines: [newLine({ price: "5" })] }, "An invoice needs at least one line."],
  [{ taxes: [{ ...GST, rate: "120" }] }, 'Give "GST" a rate, like 5 or 9.975 — or remove it.'],
  [
    { lines: [newLine({ name: "Visit", timeEntry: "e" })] },
    'Set a price on "Visit" — it came from time with no rate in CAD.',
  ],
  [{ dueDate: "2020-01-01" }, "The due date is before the date of issue."],
  [
    { lines: [newLine({ name: "Stairs", price: "1", quantity: `1${"0".repeat(15)}` })] },
    '"Stairs": more than can be billed.',
  ],
  [{ charges: [newCharge({ amount: "10" })] }, "Say what a charge of 10 is for, or remove it."],
  [{}, null],
])("%j: %s", (change, problem) => {
  expect(problemIn({ ...complete, ...change }, "invoice", pricing("CAD"))).toBe(problem);
});

const profile = (currency: string, payment_terms_days: number) =>
  ({ currency, payment_terms_days }) as BillingProfile;

test.each([
  [{ currency: "EUR", terms: 7 }, profile("EUR", 7), null, { currency: "CAD", terms: 14 }],
  [{ currency: "USD", terms: 7 }, profile("EUR", 7), null, { terms: 14 }],
  [{ currency: "USD", terms: 7 }, null, null, {}],
  [
    { currency: "EUR", terms: 7 },
    profile("EUR", 7),
    profile("USD", 30),
    { currency: "USD", terms: 30 },
  ],
])("%j changes with the next customer", (now, former, next, change) => {
  expect(changedDefaults([now, now], former, next, { currency: "CAD", terms: 14 })).toEqual(change);
});

test("a billing profile that arrives late doesn't replace what was typed since the choice", () => {
  const chosen = { currency: "CAD", terms: 14 };
  const now = { ...chosen, currency: "USD" };
  expect(changedDefaults([chosen, now], null, profile("EUR", 7), chosen)).toEqual({ terms: 7 });
});

test("lines that aren't sent don't count, and exempt customers pay no tax", () => {
  const values = { ...complete, lines: [...complete.lines, newLine({ price: "5" })] };
  expect(totalsOf(values, ["1000", "5"], false).totalMinor).toBe(105_000);
  expect(totalsOf(values, ["1000", "5"], true).totalMinor).toBe(100_000);
});
