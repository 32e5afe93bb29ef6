import { expect, test } from "vitest";
import { cpuTimeOf } from "../../domain/testing.ts";
import { readRecipients } from "./compose.ts";

test.each([
  ["ann@a.test ben@b.test", ["ann@a.test", "ben@b.test"]],
  [
    "Ann A <ann@a.test> ben@b.test, Carl <carl@c.test>",
    ["ann@a.test", "ben@b.test", "carl@c.test"],
  ],
  ["ben@b.test Carl <carl@c.test>;dora@d.test", ["ben@b.test", "carl@c.test", "dora@d.test"]],
  ["ann@a.test <ann@a.test>", ["ann@a.test"]],
])("nobody in the list %s is taken for somebody's name", async (typed, emails) => {
  expect((await readRecipients("to", typed)).map(({ email }) => email)).toEqual(emails);
});

test("a very long list of addresses is read quickly", async () => {
  const read = () => readRecipients("to", `a@${"'".repeat(99_000)}`).catch(() => {});
  expect(await cpuTimeOf(read)).toBeLessThan(1_000);
});
