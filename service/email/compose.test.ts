import { expect, test } from "vitest";
import { cpuTimeOf } from "../../domain/testing.ts";
import { readRecipients, withSignature } from "./compose.ts";
import type { Mailbox } from "./mailboxes.ts";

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

test("an email gets HTML if it contains a web address, and the address in a signature is a link", () => {
  const htmlOf = (body_text: string, signature_html: string | null = null) =>
    withSignature({ signature_html, signature_text: null } as Mailbox, { body_text }).html;
  const link = '<a href="https://shop.test">https://shop.test</a>';
  expect(htmlOf("Hi")).toBeNull();
  expect(htmlOf("See https://shop.test.")).toContain(`See ${link}.`);
  expect(htmlOf("Hi", "Maya\nhttps://shop.test")).toContain(`Maya<br>${link}`);
});
