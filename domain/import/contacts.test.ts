import { expect, test } from "vitest";
import { normalizeImportEmail } from "./contacts.ts";

test.each([
  ["<MAILTO:Ada@Example.com>", "ada@example.com"],
  ["\ufeffada%40example.com\u00a0", "ada@example.com"],
  ["info@пример.рф", "info@пример.рф"],
  ["100%@example.com", "100%@example.com"],
  ["ada@example", null],
  ["ada@example.com, ben@example.com", null],
  [`${"a".repeat(250)}@b.co`, null],
  [null, null],
])("the address %j is matched as %j", (written, expected) => {
  expect(normalizeImportEmail(written)).toBe(expected);
});
