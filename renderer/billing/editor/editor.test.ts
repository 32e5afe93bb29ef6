import { expect, onTestFinished, test } from "vitest";
import type { InvoiceTax } from "../../../domain/api/billing/documents.ts";
import type { BillingProfile, SavedItem } from "../../../domain/api/billing/saved.ts";
import { withTick } from "../../../domain/line-taxes.ts";
import { setHomeCountry } from "../../ui/country.ts";
import { findForgottenPrices } from "../issue.ts";
import { invoicePayload, problemIn } from "./payload.ts";
import { type Pricing, shownPrice, totalsOf } from "./pricing.ts";
import { unclearRates, withItem, withUnclearRate } from "./saved-item.ts";
import { changedDefaults } from "./setup.ts";
import {
  nextCharge,
  nextLine,
  taxesOn,
  withoutTax,
  withTax,
  withTaxesOf,
  withTaxText,
} from "./tax-changes.ts";
import { namedTaxes } from "./taxes.ts";
import { type EditorValues, newCharge, newLine, newValues } from "./values.ts";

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

const VAT = { id: "t1", name: "VAT", rate: "13.5" };
const HIGHER_VAT = { id: "t2", name: "VAT", rate: "23" };
const preset = ({ name, rate }: InvoiceTax) => ({ name, rate, is_default: false });
const itemWith = (default_tax_rate: string | null): SavedItem => ({
  ...{ id: `at ${default_tax_rate}`, name: "Album", description: null, prices: [] },
  ...{ base_currency: "EUR", unit_price: "100", default_tax_rate },
});

test.each([
  // The usual taxes, the saved ones, those of the document, the item's rate: the new ones, those on the line
  ["new account", [], [], [], "23", ["Tax 23"], ["t1"]],
  ["second saved rate", [VAT], [VAT, HIGHER_VAT], [VAT], "23", ["VAT 13.5", "VAT 23"], ["t2"]],
  ["customer abroad", [VAT], [VAT, HIGHER_VAT], [], "23", [], []],
  ["other province", [{ ...VAT, rate: "13" }], [VAT], [GST, QST], "13", null, ["t1", "t2"]],
  ["rate that has changed", [VAT], [VAT], [VAT], "23", null, ["t1"]],
  ["both taxes", [GST], [GST, QST], [GST, QST], "14.975", null, ["t1", "t2"]],
  ["one of both", [GST], [GST, QST], [GST, QST], "5", null, ["t1"]],
  ["no tax", [GST], [GST], [GST, QST], "0", null, []],
  ["no rate", [GST], [GST], [GST, QST], null, null, ["t1", "t2"]],
] as const)(
  "%s: a saved item is charged its own rate",
  (_, usual, saved, taxes, rate, ...expected) => {
    const [changed, carried] = expected;
    const other = newLine({ name: "Frame" });
    const values = newValues({ taxes: [...taxes], lines: [newLine({ key: "a" }), other] });
    const item = itemWith(rate);
    const setup = { items: [item], presets: saved.map(preset), usualTaxes: [...usual] };
    const after = { ...values, ...withItem(values, "a", item, setup) };
    const names = (list: readonly InvoiceTax[]) => list.map((tax) => `${tax.name} ${tax.rate}`);
    expect(names(after.taxes)).toEqual(changed ?? names(taxes));
    expect(after.lines.map((line) => taxesOn(line, after.taxes))).toEqual([
      carried,
      taxes.map(({ id }) => id),
    ]);
  },
);

test("without saved taxes, each item brings its rate, until the user takes the taxes off", () => {
  const items = [itemWith("23"), itemWith("13.5")] as const;
  const setup = { items: [...items], presets: [], usualTaxes: [] };
  const lines = [newLine({ key: "a" }), newLine({ key: "b" })];
  const start = newValues({ lines });
  const first = { ...start, ...withItem(start, "a", items[0], setup) };
  const both = { ...first, ...withItem(first, "b", items[1], setup) };
  expect(both.lines.map((line) => taxesOn(line, both.taxes))).toEqual([["t1"], ["t2"]]);
  const untaxed = { ...first, ...withoutTax(first, "t1") };
  const abroad = { ...first, ...withTaxesOf(first, [["GST", "5"]]) };
  for (const values of [untaxed, abroad]) {
    expect(withItem(values, "b", items[1], setup).taxes).toBeUndefined();
    expect(unclearRates(values, setup)).toEqual([null, null]);
  }
});

test("an item with the sum of two saved taxes gets both, if the user says so", () => {
  const item = itemWith("14.975");
  const setup = { items: [item], presets: [GST, QST].map(preset), usualTaxes: [GST] };
  const start = newValues({ taxes: [GST], lines: [newLine({ key: "a" }), newLine({ name: "B" })] });
  const picked = { ...start, ...withItem(start, "a", item, setup) };
  expect(unclearRates(picked, setup)).toEqual(["14.975", null]);
  const { taxes, lines } = { ...picked, ...withUnclearRate(picked, "14.975", setup) };
  expect(taxes).toEqual([GST, QST]);
  expect(lines.map((line) => taxesOn(line, taxes))).toEqual([["t1", "t2"], ["t1"]]);
});

test("the user decides whether an item's rate is charged if the document has others", () => {
  const item = itemWith("23");
  const setup = { items: [item], presets: [], usualTaxes: [VAT] };
  const lines = [
    newLine({ item: item.id }),
    newLine({ name: "Frame" }),
    newLine({ item: item.id }),
  ];
  const values = newValues({ taxes: [VAT], lines });
  expect(unclearRates(values, setup)).toEqual(["23", null, "23"]);
  expect(unclearRates({ ...values, taxes: [GST] }, setup)).toEqual([null, null, null]);
  const charged = { ...values, ...withUnclearRate(values, "23", setup) };
  expect(charged.taxes).toEqual([VAT, HIGHER_VAT]);
  expect(charged.lines.map((line) => taxesOn(line, charged.taxes))).toEqual([
    ["t2"],
    ["t1"],
    ["t2"],
  ]);
});

test("a line carries one rate of each tax, and taxes with different names together", () => {
  const start = newValues({
    taxes: [VAT],
    lines: [newLine({ name: "Album" })],
    charges: [newCharge({ taxes: ["t1"] })],
  });
  const carried = ({ taxes, lines, charges }: EditorValues) => [
    ...lines.map((line) => taxesOn(line, taxes)),
    ...charges.map((charge) => charge.taxes),
  ];
  const more = { ...start, ...withTax(start, { name: "VAT 23%", rate: "23" }) };
  expect(carried(more)).toEqual([["t1"], ["t1"]]);
  expect(taxesOn(nextLine(more), more.taxes)).toEqual(["t1"]);
  expect(carried({ ...more, ...withoutTax(more, "t1") })).toEqual([["t2"], ["t2"]]);

  expect(withTick(["t1"], HIGHER_VAT, true, more.taxes)).toEqual(["t2"]);
  expect(withTick(["t1"], GST, true, [VAT, { ...GST, id: "t2" }])).toEqual(["t1"]);

  // On the way to "VAT on food", the name is "VAT" for a moment.
  let typed = { ...start, ...withTax(start, { name: "", rate: "" }) };
  expect(carried(typed)).toEqual([
    ["t1", "t2"],
    ["t1", "t2"],
  ]);
  typed = { ...typed, ...withTaxText(typed, "t2", { name: "VAT" }) };
  expect(carried(typed)).toEqual([["t1"], ["t1"]]);
  typed = { ...typed, ...withTaxText(typed, "t2", { name: "VAT o" }) };
  expect(carried(typed)).toEqual([
    ["t1", "t2"],
    ["t1", "t2"],
  ]);
});

test.each([
  [{ isDiscount: false }, "IE", ["t2"]],
  [{ isDiscount: false }, "US", []],
  [{ isDiscount: true }, "US", ["t2"]],
] as const)("a new charge %j in %s carries the taxes %j", (fields, country, taxes) => {
  const values = newValues({
    taxes: [VAT, HIGHER_VAT, { ...HIGHER_VAT, id: "t3", rate: "9" }],
    lines: [
      newLine({ name: "Print", untaxed: ["t1", "t3"] }),
      newLine({ name: "Meal", untaxed: ["t1", "t2"] }),
    ],
  });
  setHomeCountry(country);
  onTestFinished(() => setHomeCountry("CA"));
  expect(nextCharge(values, fields).taxes).toEqual(taxes);
  // A charge that was added before the first tax gets it, too.
  const untaxed = newValues({ charges: [newCharge(fields)] });
  for (const { charges } of [withTax(untaxed, VAT), withTaxesOf(untaxed, [["VAT", "20"]])])
    expect(charges?.map((charge) => charge.taxes)).toEqual([taxes.length > 0 ? ["t1"] : []]);
});

test.each([
  ["VAT 19%", "19", "VAT 7%", "7", true],
  ["MwSt. 19", "19", "MwSt 7", "7", true],
  ["TVA 20%", "20", "TVA 5,5%", "5.5", true],
  ["Tax 1", "5", "Tax 2", "7", false],
  ["GST", "5", "PST", "7", false],
])("%s at %s and %s at %s are rates of one tax: %s", (name, rate, name2, rate2, isSame) => {
  const first = { ...newValues(), ...withTax(newValues(), { name, rate }) };
  const { taxes, lines } = { ...first, ...withTax(first, { name: name2, rate: rate2 }) };
  expect(taxesOn(lines[0] ?? newLine(), taxes)).toEqual(isSame ? ["t1"] : ["t1", "t2"]);
});

test("rates with different names that no line carries together stay apart on new lines and charges", () => {
  const taxes = [
    { ...VAT, name: "Standard" },
    { ...HIGHER_VAT, name: "Reduced" },
  ];
  const lines = [newLine({ name: "A", untaxed: ["t1"] }), newLine({ name: "B", untaxed: ["t2"] })];
  const values = newValues({ taxes, lines });
  expect(taxesOn(nextLine(values), taxes)).toEqual(["t1"]);
  expect(nextCharge(values, {}).taxes).toEqual(["t1"]);
});

test("another province replaces the taxes of lines and charges", () => {
  const charges = [newCharge({ taxes: ["t1"] }), newCharge()];
  const start = newValues({ taxes: [GST], charges, lines: [newLine({ untaxed: ["t1"] })] });
  const quebec = withTaxesOf(start, [
    ["GST", "5"],
    ["QST", "9.975"],
  ]);
  expect(quebec.lines?.[0]?.untaxed).toEqual([]);
  expect(quebec.charges?.map(({ taxes }) => taxes)).toEqual([["t1", "t2"], []]);
});

test.each([
  ["rotor", "Brake rotor"],
  ["Warranty until May", undefined],
  ["Free estimate", undefined],
  ["—", undefined],
])("a line “%s” without a price has forgotten that of %s", (name, found) => {
  const items = [
    { ...itemWith(null), name: "Free estimate", unit_price: "0" },
    { ...itemWith(null), name: "Brake rotor — front" },
    { ...itemWith(null), name: "Brake rotor" },
  ];
  const forgotten = findForgottenPrices([name, "Stairs"], items.toReversed());
  expect(forgotten.map(({ item }) => item.name)).toEqual(found ? [found] : []);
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
