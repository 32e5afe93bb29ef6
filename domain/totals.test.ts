import { expect, test } from "vitest";
import { previewTotals, quoteDeposit, type TotalledCharge, type TotalledLine } from "./totals.ts";

const line = (fields: Partial<TotalledLine>) => ({ quantity: "1", unit_price: "10", ...fields });
const totals = (lines: TotalledLine[], charges: TotalledCharge[] = []) =>
  previewTotals(lines, charges, "USD");

test.each([
  ["the price is rounded before it is multiplied", { quantity: "3", unit_price: "0.333" }, 99, 0],
  ["a blank quantity is 1", { quantity: " " }, 1000, 0],
  ["an unreadable quantity counts as zero", { quantity: "two" }, 0, 0],
  ["half a millionth is rounded up", { quantity: "0.0000005", unit_price: "1000000" }, 100, 0],
  ["a discount is never larger than the line", { discount_percent: "150" }, 0, 1000],
  ["a percentage replaces an amount", { discount_percent: "5", discount_amount: "9" }, 950, 50],
  ["a negative discount is ignored", { discount_amount: "-3" }, 1000, 0],
  [
    "a returned item gives back what it cost",
    { quantity: "-1", discount_percent: "10" },
    -900,
    -100,
  ],
])("%s", (_, fields, subtotalMinor, discountMinor) => {
  expect(totals([line(fields)])).toMatchObject({ subtotalMinor, discountMinor });
});

test("taxes are rounded on each line and summed by tax", () => {
  const taxes = [
    { id: "gst", rate: "5" },
    { id: "pst", rate: "9.975" },
  ];
  expect(totals([line({ taxes }), line({ taxes })])).toEqual({
    subtotalMinor: 2000,
    discountMinor: 0,
    taxMinor: 300,
    chargesMinor: 0,
    totalMinor: 2300,
    lineTotals: [1150, 1150],
    taxRows: [
      { id: "gst", minor: 100 },
      { id: "pst", minor: 200 },
    ],
  });
});

test("a negative charge reduces the tax, and an older charge is taxed only if it is marked as taxable", () => {
  const hst = [{ id: "hst", rate: "13" }];
  const charges = [
    { amount: "-10", taxes: hst },
    { amount: "5", taxable: false, tax_rate: "13" },
    { amount: "1", taxable: true, tax_rate: "13" },
  ];
  const sum = totals([line({ unit_price: "100", taxes: hst })], charges);
  expect(sum).toMatchObject({ chargesMinor: -400, taxMinor: 1300 - 130 + 13 });
});

test.each([
  [10_000, { percent: "25" }, 2500],
  [10_000, { percent: "250" }, 10_000],
  [10_000, { percent: " ", amount: "12.5" }, 1250],
  [10_000, { amount: "-5" }, 0],
  [-500, { percent: "25" }, 0],
  [10_000, {}, 0],
])("a total of %d with %j needs a deposit of %d", (total, deposit, minor) => {
  expect(quoteDeposit(total, deposit, "USD")).toBe(minor);
});
