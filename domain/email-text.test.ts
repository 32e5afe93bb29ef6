import { expect, test } from "vitest";
import { isEmailAddress, WEB_ADDRESS } from "./email-text.ts";
import { cpuTimeOf } from "./testing.ts";

test.each([
  ["ada@far.test", true],
  ["a@b.c", true],
  ["ada@far", false],
  ["@far.test", false],
  ["ada@.test", false],
  ["ada@far.", false],
  ["ada@home@far.test", false],
  ["ada lovelace@far.test", false],
  ["info@bäcker.test", true],
  ["ada@far.test,ben@far", false],
  ["ada@far.test;", false],
  ["<ada@far.test>", false],
])("%s is an address: %s", (text, isOne) => {
  expect(isEmailAddress(text)).toBe(isOne);
});

test("a text of a million dots is checked fast", async () => {
  const look = () => isEmailAddress(`a@${".".repeat(1_000_000)} `);
  expect(await cpuTimeOf(look)).toBeLessThan(500);
});

test.each([
  ["(see https://a.test/x).", "https://a.test/x"],
  ["“https://a.test/x”", "https://a.test/x"],
  ["Look: https://a.test/x…", "https://a.test/x"],
  ["(https://a.test/Oak_(tree))", "https://a.test/Oak_(tree)"],
])("the address in %s is %s", (text, address) => {
  expect(text.split(WEB_ADDRESS)[1]).toBe(address);
});
