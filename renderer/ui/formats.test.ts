import { afterEach, expect, test } from "vitest";
import { formatCents, homeCurrencyCode, setHomeCurrency } from "./money.ts";
import { matchesSearch } from "./search.ts";
import { formatByteSize } from "./sizes.ts";

afterEach(() => setHomeCurrency(null));

test("deal values show in the home currency, whole ones without decimals", () => {
  expect([formatCents(2135000), formatCents(128450), formatCents(null)]).toEqual([
    "$21,350",
    "$1,284.50",
    "$0",
  ]);
  setHomeCurrency(" eur ");
  expect(homeCurrencyCode()).toBe("EUR");
  expect(formatCents(128450)).toContain("€");
});

test("a Japanese name is found without its blank, in either order", () => {
  expect(matchesSearch(["太郎", "山田"], "山田太郎")).toBe(true);
  expect(matchesSearch(["太郎", "山本"], "山田太郎")).toBe(false);
});

test.each([
  ["café tess", true],
  ["TESSIER", true],
  ["", true],
  ["tessier wine", false],
])("a search for %j finds it: %j", (query, found) => {
  expect(matchesSearch(["Isabelle Tessier", null, "Fern & Fable Café"], query)).toBe(found);
});

test.each([
  [1, "1 byte"],
  [1023, "1023 bytes"],
  [1536, "1.5 KB"],
  [1023.9 * 1024, "1 MB"],
  [3.44 * 1024 ** 2, "3.4 MB"],
  [250 * 1024 ** 3, "250 GB"],
])("%d bytes are %s", (bytes, text) => expect(formatByteSize(bytes)).toBe(text));
