import { doIUseEmail } from "@jsx-email/doiuse-email";
import { expect, test } from "vitest";
import { cpuTimeOf } from "../testing.ts";
import { MISSING_ADDRESS, newBlock } from "./defaults.ts";
import { BLOCK_TYPES, type EmailDesign, type StoredBlock } from "./design.ts";
import { blockHtml, emailHtml, isBlankDesign } from "./html/email.ts";
import { sanitizeHtml } from "./html/sanitize.ts";
import { lookOf, safeLink, textColorOn } from "./look.ts";
import { fillEmailHtml } from "./merge.ts";

const draw = (block: StoredBlock, isDraft = false) =>
  blockHtml(block, { look: lookOf(), width: 600, isDraft });

const photo = "https://shop.example/a.jpg";
const link = "https://shop.example";
/** An email with one block of each type, and all that it can show. */
const everything: EmailDesign = {
  subject: "News",
  preheader: "What is new",
  blocks: BLOCK_TYPES.map(({ type, zones }) => {
    const block = newBlock(type);
    const pictures = {
      src: photo,
      photoUrl: photo,
      imageUrl: photo,
      avatarUrl: photo,
      thumbnailUrl: photo,
    };
    Object.assign(block.props, pictures, { url: link });
    if (type === "text") Object.assign(block.props, { html: "Two\nlines" });
    if (type === "html") Object.assign(block.props, { html: "<b>bold</b>" });
    if (type === "logo_bar")
      Object.assign(block.props, { logos: [{ src: photo, alt: "Us", url: link }] });
    for (const zone of zones) block.children = { ...block.children, [zone]: [newBlock("quote")] };
    return block;
  }),
};

test("an email uses only HTML that the big email programs support", () => {
  const emailClients = [
    "gmail.*",
    "outlook.ios",
    "outlook.macos",
    "outlook.outlook-com",
    "apple-mail.*",
    "yahoo.*",
  ];
  const result = doIUseEmail(emailHtml(everything), { emailClients: emailClients as never });
  const errors = "errors" in result ? result.errors : [];
  // Some programs replace the body element. The table inside looks the same there.
  expect(errors.filter((error) => !error.startsWith("`<body> element`"))).toEqual([]);
});

test.each<[about: string, html: string, filled: string]>([
  ["a name stays text", "<p>Hi {{first_name}}</p>", "<p>Hi &lt;b&gt; &quot;x&quot;</p>"],
  [
    "a value that is a whole link",
    '<a href="{{cf.site}}">x</a>',
    '<a href="https://a.example/?a=1&amp;b=2">x</a>',
  ],
  ["no script", '<a href="{{cf.script}}">x</a>', "<a>x</a>"],
  ["no script put together from parts", '<a href="{{cf.half}}script:alert(1)">x</a>', "<a>x</a>"],
  [
    "a value within a link",
    '<a href="https://b.example/?n={{cf.site}}">x</a>',
    '<a href="https://b.example/?n=https%3A%2F%2Fa.example%2F%3Fa%3D1%26b%3D2">x</a>',
  ],
  ["a phone number", '<a href="tel:{{cf.phone}}">x</a>', '<a href="tel:+1%20555">x</a>'],
  ["a missing value", '<img src="{{cf.none}}" alt="y">', '<img alt="y">'],
  [
    "the text for a missing value",
    "{{cf.none|you &amp; &quot;yours&quot;}}",
    "you &amp; &quot;yours&quot;",
  ],
  ["braces in a value", '<a href="{{cf.braces}}">{{cf.braces}}</a>', "<a>{{email}}</a>"],
])("filled in: %s", (_, html, filled) => {
  const custom_fields = {
    site: "https://a.example/?a=1&b=2",
    script: " JavaScript:alert(1)",
    half: "java",
    phone: "+1 555",
    braces: "{{email}}",
  };
  expect(fillEmailHtml(html, { first_name: '<b> "x"', email: "a@b.example", custom_fields })).toBe(
    filled,
  );
});

test.each([
  ["<p>a <b>b</p> c", "<p>a <b>b</b></p> c"],
  ["</td></tr></table>x", "x"],
  ["<script>alert(1)</script><style>*{}</style>a<input type=password>", "a"],
  ["<p onclick=x() style='color:red'>a</p>", '<p style="color:red">a</p>'],
  ['<div style="position:fixed">a</div>', "<div>a</div>"],
  ['<div style="&#112;osition:fixed">a</div>', "<div>a</div>"],
  ["<img src=x onerror=alert(1)>", "<img>"],
  ["3 < 4 <!-- <p> -->", "3 < 4 "],
  ['<a href="javascript:x">a', "<a>a</a>"],
])("the HTML %s becomes %s", (typed, tidy) => {
  expect(sanitizeHtml(typed)).toBe(tidy);
});

test.each([
  ["One\n\nTwo\vThree", "One<br><br>Two<br>Three"],
  ["A cut < 45 min\nfor <maya@shop.example>", "A cut &lt; 45 min<br>for &lt;maya@shop.example&gt;"],
  [
    '<b>Sale</b>\nfrom <a href="https://a.example"\ntitle="x\ny">us</a>',
    '<b>Sale</b><br>from <a href="https://a.example" title="x\ny">us</a>',
  ],
  ["<p>One\nline</p>\n<p>Two</p>", "<p>One\nline</p>\n<p>Two</p>"],
  [
    "Book at https://a.example/?a&b.\nBye",
    'Book at <a href="https://a.example/?a&amp;b">https://a.example/?a&amp;b</a>.<br>Bye',
  ],
])("the text %j is sent with the lines that its author sees", (html, sent) => {
  expect(draw({ type: "text", props: { html } })).toContain(`>${sent}<`);
});

test("typed values can't break out of their attributes", () => {
  const evil = '"><script>alert(1)</script>';
  const blocks = BLOCK_TYPES.map(({ type }) => {
    const block = newBlock(type);
    const keys = [...Object.keys(block.props), "bgColor", "textColor", "color"];
    const props = Object.fromEntries(keys.map((key) => [key, evil]));
    return { ...block, props } as StoredBlock;
  });
  const styles = { brandColor: evil, bgColor: evil, textColor: evil, font: evil };
  const html = emailHtml({ subject: evil, preheader: evil, blocks, styles });
  expect(html).not.toMatch(/<script|style="[^"]*script/);
});

test("colours and links follow their rules", () => {
  expect(lookOf({ brandColor: "#abc" })).toMatchObject({ brand: "#B91C1C", button: "#B91C1C" });
  expect(lookOf({ brandColor: "#0EA5E9", font: "comic" }).button).toBe("#0EA5E9");
  expect(["#A9A9A9", "#AAAAAA", "red"].map(textColorOn)).toEqual(["#FFFFFF", "#1C1917", "#FFFFFF"]);
  const links = ["https://", " http:// ", "javascript:x", "/f/x", " TEL:5 ", "{{user.website}}"];
  expect(links.map(safeLink)).toEqual([null, null, null, null, "TEL:5", "{{user.website}}"]);
});

test("each email has a footer with the address of the business and a link to unsubscribe", () => {
  const bare = emailHtml({ blocks: [] }, { address: "1 Main St" });
  expect(bare).toContain('href="{{unsubscribe_url}}"');
  expect(bare).toContain("1 Main St");
  const own = emailHtml({ blocks: [newBlock("footer", { name: "A", address: "2 Side St" })] });
  expect(own).toContain("2 Side St");
  expect(own.match(/unsubscribe_url/g)).toHaveLength(1);
  expect(emailHtml({})).toContain(MISSING_ADDRESS);
  expect(emailHtml({})).toContain("because we've worked together");
  expect(draw({ type: "footer", props: { tagline: "" } })).not.toContain("because");
});

test("empty details of the sender leave no links or dots behind", () => {
  const blocks = [newBlock("agent_card"), newBlock("footer")];
  const html = emailHtml({ blocks }, { address: "1 Main St", staysBlank: () => true });
  expect(html).not.toMatch(/&middot;|tel:|mailto:/);
});

test("an email without visible content is blank, even if it has a footer", () => {
  const text = (html: string): StoredBlock => ({ type: "text", props: { html } });
  const isBlank = (...blocks: StoredBlock[]) => isBlankDesign({ subject: "Hi", blocks });
  expect(isBlank(text(""), newBlock("footer"), newBlock("spacer"), newBlock("image"))).toBe(true);
  expect(isBlank(text("<p> &nbsp;</p>"))).toBe(true);
  expect(isBlank({ type: "container", props: {}, children: { content: [text("a")] } })).toBe(false);
  expect(isBlank({ type: "image", props: { src: photo } })).toBe(false);
});

test("placeholders for missing content are only shown in the editor", () => {
  const image = newBlock("image");
  expect(draw(image)).toBe("");
  expect(draw(image, true)).toContain("Click to upload an image");
  expect(draw({ type: "listing_card", props: { url: "shop.example" } })).not.toContain("<a ");
  // Without its address, a video would be a black bar that opens nothing.
  expect(draw(newBlock("video"))).toBe("");
  // These links would open the start pages of the networks.
  expect(draw(newBlock("social"))).toBe("");
  expect(draw({ type: "header", props: { html: " " } })).toBe("");
});

test.each([
  ["a text", "{{cf.long}}"],
  ["links", '<a href="https://shop.example/{{cf.long}}">x</a>'],
])("%s with one long value thousands of times stays within bounds", (_, html) => {
  const contact = { custom_fields: { long: "x".repeat(20_000) } };
  expect(fillEmailHtml(html.repeat(40_000), contact).length).toBeLessThan(5_000_000);
});

test.each<[name: string, run: () => unknown]>([
  [
    "comments",
    () => emailHtml({ blocks: [{ type: "html", props: { html: "<!--".repeat(100_000) } }] }),
  ],
  [
    "closing tags without an opening one",
    () => sanitizeHtml("<b>".repeat(60_000) + "</i>".repeat(60_000)),
  ],
  ["braces in an address", () => fillEmailHtml(` href="${"{{".repeat(100_000)}`, {})],
])("an email full of %s is processed in time", async (_, run) => {
  expect(await cpuTimeOf(run)).toBeLessThan(1_000);
});

test.each([
  [
    "Arabic",
    "<p>{{first_name}}, \u0645\u0631\u062d\u0628\u0627 Ada</p>",
    'align="right" dir="rtl"',
  ],
  ["English", "<p>Hi \u0645\u0631\u062d\u0628\u0627</p>", 'align="left" style'],
])("a text in %s is aligned to the side on which it begins", (_, html, expected) => {
  expect(draw({ type: "text", props: { html, align: "left" } })).toContain(expected);
});

test("the editor shows every block, even if it is empty", () => {
  const bare = { logos: [], links: [], stats: [], height: 0, html: "", src: "", url: "", text: "" };
  const leaves = BLOCK_TYPES.filter(({ zones }) => zones.length === 0);
  const unseen = leaves.filter(
    ({ type }) => draw({ type, props: bare } as StoredBlock, true) === "",
  );
  expect(unseen).toEqual([]);
  expect(draw({ type: "logo_bar", props: bare })).toBe("");
});
