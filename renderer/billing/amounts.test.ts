import { afterEach, expect, test, vi } from "vitest";
import {
  amountFault,
  exchangeRateFault,
  percentFault,
  quantityFault,
  tidyAmount,
} from "./amounts.ts";

afterEach(() => vi.restoreAllMocks());

test.each([
  ["1,234.5", null],
  ["1234,5", "Write it with a point and no commas, such as 1234.50"],
  ["ten", "Not a number such as 1234.50"],
  ["99999999999999", "Too much"],
  ["", null],
])("the amount %j: %s", (text, fault) => expect(amountFault(text, "CAD")).toBe(fault));

test("a comma says nothing sure where it is a fraction", () => {
  vi.spyOn(Intl.NumberFormat.prototype, "formatToParts").mockReturnValue([
    { type: "decimal", value: "," },
  ]);
  expect(amountFault("1,234.5", "EUR")).toMatch(/with a point and no commas/);
  expect(amountFault("1234.5", "EUR")).toBeNull();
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
