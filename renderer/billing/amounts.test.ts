import { afterEach, expect, test, vi } from "vitest";
import { plainNumber } from "../ui/decimal.ts";
import {
  amountFault,
  exchangeRateFault,
  percentFault,
  quantityFault,
  tidyAmount,
} from "./amounts.ts";
import { newLine } from "./editor/values.ts";

afterEach(() => vi.restoreAllMocks());

test.each([
  ["1,234.5", null],
  ["1234,5", "Write it with a point and no commas, such as 1234.50"],
  ["ten", "Not a number such as 1234.50"],
  ["99999999999999", "Too much"],
  ["", null],
])("the amount %j: %s", (text, fault) => expect(amountFault(text, "CAD")).toBe(fault));

test("with decimal commas, a point before three digits is unclear", () => {
  writeCommas();
  expect(amountFault("1,234.5", "EUR")).toMatch(/with a point and no commas/);
  expect(amountFault("1234.5", "EUR")).toBeNull();
  expect(amountFault("1.500", "EUR")).toBe("Write 1500, or 1,500 for a fraction");
  expect(quantityFault("1.125")).toBe("Write 1125, or 1,125 for a fraction");
  // These numbers usually have three digits after the point.
  expect([amountFault("1.500", "TND"), exchangeRateFault("1.356")]).toEqual([null, null]);
});

test.each([
  ["120,50", "120.50"],
  ["1.234,5", "1234.5"],
  ["1.234.567", "1234567"],
  ["1\u202f234", "1234"],
  ["1,125", "1.1250"],
  ["0,735", "0.735"],
  ["12,5 %", "12.5 %"],
  ["1.500", "1.500"],
  ["1,234.5", "1,234.5"],
  ["ten", "ten"],
])("with decimal commas, pages get %j as %j", (typed, plain) => {
  expect(plainNumber("120,50")).toBe("120,50");
  writeCommas();
  expect(plainNumber(typed)).toBe(plain);
});

const writeCommas = () =>
  vi
    .spyOn(Intl.NumberFormat.prototype, "formatToParts")
    .mockReturnValue([{ type: "decimal", value: "," }]);

test("with decimal commas, the hours of a timer can be billed", () => {
  writeCommas();
  expect(quantityFault(newLine({ quantity: "1.135" }).quantity)).toBeNull();
});

test("quantities, percentages and rates have limits", () => {
  expect([quantityFault("1000000001"), quantityFault("3.6")]).toEqual([expect.any(String), null]);
  expect([percentFault("101"), percentFault("12.5 %")]).toEqual(["From 0 to 100", null]);
  expect([exchangeRateFault("0"), exchangeRateFault("0.73")]).toEqual(["Above 0", null]);
});

test("an amount is written as it is billed", () => {
  const written = ["7250", "0.333", "1,234.5", "x"].map((text) => tidyAmount(text, "CAD"));
  expect(written).toEqual(["7250.00", "0.33", "1234.50", "x"]);
  expect(tidyAmount("12.5", "JPY")).toBe("13");
});
