import { expect, test } from "vitest";
import { isEmailAddress, linkAddresses, plainTextToHtml, WEB_ADDRESS } from "./email-text.ts";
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
  ["https://a.test/?n={{ first_name | you }}.", "https://a.test/?n={{ first_name | you }}"],
  ["At Www.a-b.test/x, or by phone", "Www.a-b.test/x"],
  ["www. and www.x, or ada@www.a.test", undefined],
])("the address in %s is %s", (text, address) => {
  expect(text.split(WEB_ADDRESS)[1]).toBe(address);
});

const linked = (address: string) => `<a href="${address}">${address}</a>`;

test.each([
  [
    "Book: https://a.test/?x=1&amp;y=2&amp;.",
    `Book: ${linked("https://a.test/?x=1&amp;y=2&amp;")}.`,
  ],
  ["(www.a.test/?b&amp;c)", '(<a href="http://www.a.test/?b&amp;c">www.a.test/?b&amp;c</a>)'],
  ["&quot;https://a.test&quot;&nbsp;ok", `&quot;${linked("https://a.test")}&quot;&nbsp;ok`],
  ["<b>https://a.test</b><br>", `<b>${linked("https://a.test")}</b><br>`],
  ...[
    '<a href="https://a.test">https://a.test <b>now</b></a>',
    "<style>a{background:url(https://a.test/b)}</style><!-- https://a.test -->",
    '<img src="https://a.test/b.jpg">',
  ].map((html) => [html, html]),
] as [string, string][])("in %s, the addresses that are text become links", (html, expected) => {
  expect(linkAddresses(html)).toBe(expected);
});

test.each([
  "https://",
  "https://a(",
  "https://{{a}}.",
  "https://{{ a",
  "www.",
  ",www.a",
  " www.a.",
  "<a ",
  "</a ",
  "<!--",
  "&a",
])("a text of nothing but %j becomes HTML fast", async (part) => {
  const text = part.repeat(200_000);
  expect(await cpuTimeOf(() => [linkAddresses(text), plainTextToHtml(text)])).toBeLessThan(2_000);
});
