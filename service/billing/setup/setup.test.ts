import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import type { InvoiceSettingsReply } from "../../../domain/api/billing/settings.ts";
import { backupOf, password, restore } from "../../data/testing.ts";
import { testService } from "../../testing.ts";
import { billingAccount, line } from "../testing.ts";

/** Replies like the published list of rates. */
async function rateList(rates: Record<string, number>) {
  const requests: string[] = [];
  const server = createServer((request, response) => {
    const query = new URL(request.url ?? "", "http://list").searchParams;
    const [base, quotes] = [query.get("base"), query.get("quotes")?.split(",") ?? []];
    requests.push(`${base}: ${quotes}`);
    const supported = quotes.filter((quote) => quote in rates);
    const list = supported.map((quote) => ({
      date: "2027-03-01",
      base,
      quote,
      rate: rates[quote],
    }));
    response.setHeader("content-type", "application/json").end(JSON.stringify(list));
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  return {
    asked: requests,
    rates,
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
  };
}

async function setUp(rates: Record<string, number> = {}) {
  const list = await rateList(rates);
  const env: Record<string, string> = { EXCHANGE_RATES_URL: list.url };
  const billing = await billingAccount({ env });
  const change = (patch: object) =>
    billing.call<InvoiceSettingsReply>("PATCH", "/invoice-settings", patch);
  return { ...billing, list, env, change };
}

test("stored amounts keep their currency when the shop moves, and the currency still counts as a guess", async () => {
  const { call } = await testService().signUp();
  const currency = async () =>
    (await call<InvoiceSettingsReply>("GET", "/invoice-settings")).body.settings;
  await call("PATCH", "/me", { timezone: "America/Toronto" });
  await call("POST", "/demo-data");
  await call("PATCH", "/me", { timezone: "Europe/Berlin" });
  expect(await currency()).toMatchObject({ default_currency: "EUR" });
  await call("POST", "/deals", { title: "Roof", value_cents: 500_000 });
  await call("PATCH", "/me", { country: "GB" });
  await call("PATCH", "/me", { timezone: "Asia/Tokyo" });
  expect(await currency()).toMatchObject({
    default_currency: "EUR",
    default_currency_is_guess: true,
  });
});

test.each([
  ["Europe/Warsaw", "2027-01-01", "USD"],
  ["Europe/Berlin", "2027-01-01", "EUR"],
  // Entered after the update, which gave each country its own currency.
  ["Europe/Warsaw", "2027-03-03", "PLN"],
])("amounts of %s entered on %s stay in %s", async (timezone, made, own) => {
  const service = testService();
  const client = await service.signUp();
  const { call } = client;
  await call("PATCH", "/me", { timezone });
  await call("POST", "/demo-data");
  const currency = async () =>
    (await call<InvoiceSettingsReply>("GET", "/invoice-settings")).body.settings.default_currency;
  const updated = () => {
    client.account.write((tx) => {
      tx.run("UPDATE deals SET created_at = ? WHERE title = 'Roof'", made);
      tx.run("DELETE FROM schema_steps WHERE name = 'billing:former-currency'");
      tx.run("UPDATE schema_steps SET applied_at = '2027-03-02' WHERE name = 'settings:2'");
    });
    service.restart();
    return currency();
  };
  expect(await updated()).toBe(timezone === "Europe/Warsaw" ? "PLN" : "EUR");
  await call("POST", "/deals", { title: "Roof", value_cents: 500_000 });
  const data = await backupOf(client);
  expect(await updated()).toBe(own);
  await restore(client, { data, mode: "replace", password });
  expect(await currency()).toBe(own);
  await call("PATCH", "/invoice-settings", { default_currency: "CHF" });
  expect(await updated()).toBe("CHF");
});

test("rates come from the published list, but typed ones stay", async () => {
  const { call, list, env, change, draft } = await setUp({ EUR: 0.92, JPY: 150.123 });
  const { body } = await change({
    default_currency: "USD",
    currencies: { EUR: "", JPY: "", CAD: "1.4", XCD: "" },
  });
  expect(body.currencies).toEqual([
    { currency: "EUR", rate: "0.92", is_manual: false },
    { currency: "JPY", rate: "150.123", is_manual: false },
    { currency: "CAD", rate: "1.4", is_manual: true },
    { currency: "XCD", rate: "", is_manual: false },
  ]);
  list.rates.EUR = 0.0000008;
  const refreshed = await call<InvoiceSettingsReply>("POST", "/invoice-settings/refresh-rates");
  expect(refreshed.body.currencies.map(({ rate }) => rate)).toEqual([
    "0.0000008",
    "150.123",
    "1.4",
    "",
  ]);

  // A currency that is billed only now and then.
  list.rates.GBP = 0.78;
  const replies = ["GBP", "BSD"].map((code) => call("GET", `/invoice-settings/rates/${code}`));
  expect((await Promise.all(replies)).map((reply) => reply.body.rate)).toEqual(["0.78", null]);

  // One price is converted from the item's own, and for the other there is no rate.
  const item = { name: "Chair", description: null, base_currency: "USD", unit_price: "8.35" };
  const saved = await call<{ item: { id: string } }>("POST", "/invoice-items", {
    ...item,
    default_tax_rate: null,
    prices: { EUR: "9" },
  });
  const lines = [line({ item_id: saved.body.item.id, unit_price: null })];
  expect((await draft({ currency: "CAD", lines })).total.display).toBe("11.69");
  expect((await draft({ currency: "CAD", lines, exchange_rate: "2" })).total.display).toBe("16.70");
  expect((await draft({ currency: "EUR", lines })).total.display).toBe("9.00");
  expect(await draft({ currency: "XCD", lines })).toBeUndefined();

  env.EXCHANGE_RATES_URL = "http://127.0.0.1:1";
  expect(await call("POST", "/invoice-settings/refresh-rates")).toMatchObject({ status: 502 });
  // After the account's currency has changed, the old rates are wrong.
  const other = await change({ default_currency: "CAD" });
  expect(other.body.currencies.map(({ rate }) => rate)).toEqual(["", "", ""]);
});

test("the next number is above the last one with the same prefix, even after a reset", async () => {
  const { account, change, issued } = await setUp();
  expect((await issued()).number).toBe("INV-0001");
  expect((await change({ next_number: 1 })).status).toBe(409);
  await change({ next_number: 40_000 });
  expect((await change({ next_number: 2 })).status).toBe(200);
  expect((await issued()).number).toBe("INV-0002");
  await change({ number_prefix: "2027/", number_padding: 2, next_number: 1 });
  expect((await issued()).number).toBe("2027/01");
  await change({ next_number: 88 });
  expect((await issued()).number).toBe("2027/88");
  account.write((tx) => tx.run("DELETE FROM invoices"));
  expect((await change({ next_number: 88 })).status).toBe(409);
  expect((await change({ number_prefix: "INV-", next_number: 2 })).status).toBe(409);
  expect((await change({ number_prefix: "INV-", next_number: 3 })).status).toBe(200);
});

test("a logo is public, and stays on documents that were issued with it", async () => {
  const { service, account, call, change, issued, invoice } = await setUp();
  const upload = (text: string) =>
    call<{ url: string }>("POST", "/campaigns/upload-image", {
      data_b64: Buffer.from(text, "latin1").toString("base64"),
      mime: "image/png",
      original_filename: "Logo.png",
    });
  expect((await upload("no picture")).status).toBe(400);
  expect((await change({ logo_url: "https://elsewhere.test/logo.png" })).status).toBe(400);
  const [first, second] = [await upload("\x89PNG\r\n\x1a\n1"), await upload("\x89PNG\r\n\x1a\n2")];
  const { body } = await change({ logo_url: first.body.url, business_name: "Oak & Co" });
  expect(body.settings.logo_url).toBe(first.body.url);
  const { id } = await issued();
  await change({ logo_url: second.body.url });
  expect((await invoice(id)).business.logo_url).toBe(first.body.url);
  const reply = await service.service.fetch(new Request(`http://service${first.body.url}`));
  expect(reply.headers.get("content-type")).toBe("image/png");
  expect(Buffer.from(await reply.arrayBuffer()).toString("latin1")).toBe("\x89PNG\r\n\x1a\n1");
  // A backup may be forged.
  account.write((tx) => tx.run("UPDATE shop_images SET content_type = 'text/html'"));
  const page = await service.service.fetch(new Request(`http://service${first.body.url}`));
  expect(page.status).toBe(404);
});

test("invoices can be created when name and address are set", async () => {
  const { call, change } = await setUp();
  const can = async () =>
    (await call<{ capabilities: { invoicing: boolean } }>("GET", "/setup-checklist")).body
      .capabilities.invoicing;
  await call("PATCH", "/me", { company_name: null });
  await change({ business_name: "Oak & Co", business_address: " " });
  expect(await can()).toBe(false);
  await change({ business_address: "1 Mill Lane" });
  expect(await can()).toBe(true);
  // The name from the sign-up is enough.
  await change({ business_name: null });
  expect(await can()).toBe(false);
  await call("PATCH", "/me", { company_name: "Ash & Co" });
  expect(await can()).toBe(true);
});

test("saving reminders refuses to overwrite a colleague's changes, and keeps the others", async () => {
  const { call } = await testService().signUp();
  const save = (body: object) => call("PUT", "/invoice-settings/reminders", body);
  await save({ enabled: true, days: [20], before: [7] });
  const late = { days: [10, 5, 5], before: { days: [3, 10] } };
  expect(await save(late)).toMatchObject({
    status: 409,
    body: { present: { days: [20] } },
  });
  const decided = { ...late, before: { days: [20] } };
  for (const _ of ["saved", "asked again after a lost answer"]) {
    expect((await save(decided)).body).toEqual({ enabled: true, days: [5, 10], before: [7] });
  }
  expect((await save({ days_before: [2], before: { days_before: [7] } })).body).toMatchObject({
    before: [2],
  });
});
