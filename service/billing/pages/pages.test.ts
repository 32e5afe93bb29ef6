import { expect, test } from "vitest";
import { slowRequest } from "../../testing.ts";
import { paperOf } from "../papers.ts";
import { billingAccount, line } from "../testing.ts";

test("a link shows its document until it is revoked, and nothing else", async () => {
  const { call, issued, draft, link, page } = await billingAccount();
  const { id } = await issued({ notes: "<script>alert(1)</script>" });
  const path = await link("invoices", id);
  expect(await link("invoices", id)).toBe(path);
  const reply = await page(path);
  expect(reply.text).toContain("Invoice INV-0001");
  expect(reply.text).toContain("&lt;script&gt;alert(1)");
  expect(reply.headers.get("content-security-policy")).toContain("frame-ancestors 'none'");
  expect((await page(`${path}/pdf`)).text).toMatch(/^%PDF/);

  const token = path.slice(3);
  // The last character also holds bits without meaning.
  const flipped = token.slice(0, -2) + (token.at(-2) === "A" ? "B" : "A") + token.at(-1);
  for (const wrong of [`/q/${token}`, `/i/${flipped}`, "/i/x", `/q/${token}/accept`]) {
    const form = wrong.endsWith("accept") ? { name: "Eve" } : undefined;
    expect((await page(wrong, form)).status).toBe(404);
  }
  expect((await call("POST", `/invoices/${(await draft()).id}/public-link`)).status).toBe(409);

  await call("DELETE", `/invoices/${id}/public-link`);
  expect([(await page(path)).status, (await page(`${path}/pdf`)).status]).toEqual([404, 404]);
  expect(await link("invoices", id)).not.toBe(path);
  expect((await page(path)).status).toBe(404);
});

test.each([
  ["Allemagne", null, "80331", "80331 München"],
  ["Canada", "ON", "M5H 2N2", "München ON M5H 2N2"],
  // The account's country decides, but isn't printed.
  ["", null, "80331", "80331 München"],
])(
  "papers for %j write the city as the country's post does",
  async (country, province, postal_code, place) => {
    const { account, call, contact, issued } = await billingAccount();
    await call("PATCH", "/me", { country: "FR" });
    const home = { street: "Tal 1", city: "München", province, postal_code, country };
    await call("POST", `/contacts/${contact}/addresses`, home);
    const { customer } = paperOf(account, "invoice", (await issued()).id);
    expect(customer).toEqual(["Ada Tessier", "Tal 1", place, ...(country ? [country] : [])]);
  },
);

test("papers leave out a province that stands alone", async () => {
  const { account, call, contact, issued } = await billingAccount();
  await call("POST", `/contacts/${contact}/addresses`, { province: "bc", country: "" });
  const { customer } = paperOf(account, "invoice", (await issued()).id);
  expect(customer).toEqual(["Ada Tessier"]);
});

test.each([
  ["DE", "12/345/67890", "Invoice", "Tax # 12/345/67890"],
  ["DE", "DE 123456789", "Invoice", "DE 123456789"],
  ["AU", "51 824 753 556", "Tax invoice", "ABN 51 824 753 556"],
])("in %s, papers name the tax number %s", async (country, tax_id, kind, footnote) => {
  const { account, call, contact, draft, issued, quoted, credit } = await billingAccount();
  await call("PATCH", "/me", { country });
  await call("PATCH", "/invoice-settings", { business_tax_id: tax_id });
  await call("POST", "/billing-profiles", { contact_id: contact, tax_id: "99 1" });
  const taxed = {
    taxes: [{ id: "t1", name: "GST", rate: "10" }],
    lines: [line({ tax_ids: ["t1"] })],
  };
  const { id } = await issued(taxed);
  const customer = ["Ada Tessier", "Tax # 99 1"];
  expect(paperOf(account, "invoice", id)).toMatchObject({ kind, footnotes: [footnote], customer });
  expect(paperOf(account, "invoice", (await draft()).id).kind).toBe("Invoice");
  const note = (await credit(id, "10")).body.credit_note;
  expect(paperOf(account, "credit_note", note.id)).toMatchObject({
    kind: "Credit note",
    footnotes: [footnote],
  });
  expect(paperOf(account, "quote", (await quoted(taxed)).id)).toMatchObject({
    kind: "Quote",
    footnotes: [],
  });
});

test("without card payments, the page says how to pay, and later that nothing is owed", async () => {
  const { call, issued, link, page, pay } = await billingAccount();
  await call("PATCH", "/invoice-settings", { payment_instructions: "Put it into the tin" });
  const { id } = await issued();
  const path = await link("invoices", id);
  const { text } = await page(path);
  expect(text.match(/Put it into the tin/g)).toHaveLength(1);
  expect(text).not.toContain("<button");
  expect((await page(`${path}/pay`, {})).status).toBe(409);
  await pay(id, "100");
  expect((await page(path)).text).toContain("This invoice is paid.");
});

test("a quote is accepted once, with a name, until the end of its last day in the account's time zone", async () => {
  const { service, account, call, quoted, quote, link, page } = await billingAccount();
  await call("PATCH", "/me", { timezone: "America/Toronto" });
  const [yes, late, no] = [await quoted(), await quoted(), await quoted()];
  const paths = await Promise.all([yes, late, no].map(({ id }) => link("quotes", id)));
  const [yesPath = "", latePath = "", noPath = ""] = paths;

  expect((await page(`${yesPath}/accept`, { name: "" })).text).toContain("Name is missing.");
  const presses = [
    page(`${yesPath}/accept`, { name: "Ada" }),
    page(`${yesPath}/accept`, { name: "Eve" }),
  ];
  expect((await Promise.all(presses)).map(({ status }) => status)).toEqual([303, 303]);
  expect(await quote(yes.id)).toMatchObject({
    status: "accepted",
    accepted_by_name: "Ada",
    accepted_via: "online",
  });
  expect((await page(`${yesPath}/decline`, { reason: "" })).text).toContain("accepted already");

  await page(`${noPath}/decline`, { reason: "Too dear" });
  expect(await quote(no.id)).toMatchObject({ status: "declined", declined_reason: "Too dear" });
  expect((await page(`${noPath}/accept`, { name: "Ada" })).status).toBe(409);

  const events = account.all<{ name: string }>(
    "SELECT name FROM events WHERE name LIKE 'quote.%' ORDER BY rowid",
  );
  expect(events.slice(3).map(({ name }) => name)).toEqual(["quote.accepted", "quote.declined"]);

  service.setTime("2027-03-11T04:30:00Z");
  expect((await quote(late.id)).effective_status).toBe("open");
  service.setTime("2027-03-11T05:30:00Z");
  expect((await page(latePath)).text).toContain("valid until 2027-03-10");
  expect((await page(`${latePath}/accept`, { name: "Ada" })).status).toBe(409);
  expect((await quote(late.id)).status).toBe("open");
});

test("a slow request accepts nothing if the link was revoked meanwhile", async () => {
  const { service, call, quoted, quote, link, page } = await billingAccount();
  const { id } = await quoted();
  const url = `http://localhost${await link("quotes", id)}/accept`;
  const slow = slowRequest(url, "application/x-www-form-urlencoded", "name=Eve");
  const reply = service.service.fetch(slow.request);
  await call("DELETE", `/quotes/${id}/public-link`);
  slow.end();
  expect((await reply).status).toBe(404);
  expect((await quote(id)).status).toBe("open");
  expect((await page(`${await link("quotes", id)}.%00/decline`, {})).status).toBe(303);
});

test("requests of guests are limited in number and size", async () => {
  const { quoted, link, page } = await billingAccount();
  const path = await link("quotes", (await quoted({ lines: [line()] })).id);
  expect((await page(`${path}/decline`, { reason: "x".repeat(2_000_000) })).status).toBe(409);
  for (let time = 0; time < 40; time++) await page(`${path}/accept`, { name: "" });
  expect((await page(`${path}/accept`, { name: "Ada" })).text).toContain("Too many tries");
});
