/** Tests shops in three countries over two months. Each types and formats numbers, dates and amounts in its own way. */
import { getDocument } from "pdfjs-dist/legacy/build/pdf.mjs";
import { expect, test } from "vitest";
import type { AddressesReply } from "../domain/api/records.ts";
import { eachCsvRow } from "../domain/import/csv-rows.ts";
import { fromMinorPreview, toMinorPreview } from "../domain/money.ts";
import { billingAccount, line } from "./billing/testing.ts";
import { HOURS, visit } from "./calendar/testing.ts";
import { mailSink } from "./core/mail/testing.ts";

const WEEKS = 8;

test.each([
  {
    shop: "a plumber in Germany",
    timezone: "Europe/Berlin",
    country: "Germany",
    currency: "EUR",
    tax: "19",
    prices: ["120.55", "0.07", "1499.99"],
    phone: ["0171 2345678", "+491712345678"],
    deal: ["1.234,50 €", 123_450],
    closes: ["05/03/2027", "2027-03-05"],
  },
  {
    shop: "a tailor in Tokyo",
    timezone: "Asia/Tokyo",
    country: "Japan",
    currency: "JPY",
    tax: "10",
    prices: ["12800", "333", "7"],
    phone: ["０９０-1234-5678", "+819012345678"],
    deal: ["12,800円", 1_280_000],
    closes: ["2027/03/05", "2027-03-05"],
  },
  {
    shop: "a shop in Kuwait",
    timezone: "Asia/Kuwait",
    country: "Kuwait",
    currency: "KWD",
    tax: "2.5",
    prices: ["12.500", "0.125", "7.333"],
    phone: ["5000 1234", "+96550001234"],
    deal: ["12.500", 1250],
    closes: ["05/03/2027", "2027-03-05"],
  },
] as const)(
  "$shop has the same amounts in the app, on paper, in emails and in files",
  async (at) => {
    const sink = await mailSink();
    const env = { HALVERY_SMTP_URL: sink.url, HALVERY_MAIL_FROM: "post@hub.test" };
    const shop = await billingAccount({ env, publicUrl: () => "https://crm.test" });
    const { call, account, service, issued, pay, credit, contact } = shop;
    await call("PATCH", "/me", { timezone: at.timezone, slug: "maya" });
    await call("PATCH", "/invoice-settings", { business_name: "Maya", business_address: "1 Quay" });

    // The same customer is changed by typing and by a file.
    const [typed, stored] = at.phone;
    await call("PATCH", `/contacts/${contact}`, { phone: typed });
    const row = { first_name: "Ada", last_name: "Tessier", phone: typed };
    await call("POST", "/import/contacts", { rows: [row], custom_name: "Fair" });
    const [value, close_date] = [at.deal[0], at.closes[0]];
    await call("POST", "/import/deals", {
      rows: [{ title: "Spring", value, close_date }],
      is_day_first: true,
    });
    const { body: home } = await call<AddressesReply>("POST", `/contacts/${contact}/addresses`, {
      street: "1 Main St",
    });
    expect(home.addresses).toMatchObject([{ country: at.country }]);
    expect(account.all("SELECT value_cents, close_date FROM deals")).toEqual([
      { value_cents: at.deal[1], close_date: at.closes[1] },
    ]);

    await call("POST", "/meeting-types", {
      ...visit,
      availability: { ...HOURS, timezone: at.timezone },
    });
    const booked = await service.call("POST", "/book/maya/site-visit", {
      start_at: new Date(Date.parse("2027-03-03T13:00:00Z") - offsetIn(at.timezone)).toISOString(),
      timezone: at.timezone,
      request_id: "a request of a guest",
      name: "Ada Tessier",
      email: "ada@home.test",
      phone: typed,
    });
    expect(booked.status).toBe(201);
    expect(account.all("SELECT phone FROM contacts")).toEqual([{ phone: stored }]);

    const minor = (amount: string) => toMinorPreview(amount, at.currency) ?? Number.NaN;
    const ids: string[] = [];
    for (let week = 0; week < WEEKS; week++) {
      const taxes = [{ id: "t1", name: "VAT", rate: at.tax }];
      const lines = at.prices.map((unit_price, i) =>
        line({ unit_price, quantity: String(week + i / 4 + 0.5), tax_ids: ["t1"] }),
      );
      const { id, total } = await issued({ currency: at.currency, taxes, lines });
      ids.push(id);
      await call("POST", `/invoices/${id}/send`, {});
      const third = fromMinorPreview(Math.floor(total.minor / 3), at.currency);
      expect((await pay(id, third, { send_receipt: true })).status).toBe(201);
      if (week % 2) await credit(id, at.prices[0], { tax_ids: ["t1"] });
      await service.passDays(7);
      const { balance } = await shop.invoice(id);
      if (week % 3) await pay(id, balance.display);
    }

    const invoices = await Promise.all(ids.map((id) => shop.invoice(id)));
    const ledgers = await Promise.all(ids.map((id) => shop.ledger(id)));
    const sum = (amounts: number[]) => amounts.reduce((all, amount) => all + amount, 0);
    for (const [i, { total, balance, amount_paid }] of invoices.entries()) {
      const noted = sum(ledgers[i]?.payments.map(({ amount }) => amount.minor) ?? []);
      expect([noted, total.minor - balance.minor]).toEqual([amount_paid.minor, amount_paid.minor]);
    }

    const csv = async (list: string) => {
      const reply = await service.service.fetch(
        new Request(`http://localhost/export/${list}.csv`, {
          headers: { authorization: `Bearer ${shop.token}` },
        }),
      );
      const [header = [], ...rows] = eachCsvRow(await reply.text());
      return (name: string) => sum(rows.map((cells) => minor(cells[header.indexOf(name)] ?? "")));
    };
    const column = await csv("invoices");
    expect(column("Total")).toBe(sum(invoices.map(({ total }) => total.minor)));
    expect(column("Balance")).toBe(sum(invoices.map(({ balance }) => balance.minor)));
    expect((await csv("payments"))("Amount")).toBe(column("Paid"));

    const mails = await sink.mails();
    for (const { number, total } of invoices) {
      const mail = mails.find(({ subject }) => subject?.includes(number ?? "?"));
      const told = `${at.currency} ${total.display}`;
      expect(mail?.html).toContain(told);
      const file = mail?.attachments[0]?.content as ArrayBuffer;
      expect(await textOf(new Uint8Array(file))).toContain(total.display);
    }
  },
);

function offsetIn(zone: string): number {
  const { offsetNanoseconds } =
    Temporal.Instant.from("2027-03-03T12:00:00Z").toZonedDateTimeISO(zone);
  return offsetNanoseconds / 1e6;
}

async function textOf(pdf: Uint8Array): Promise<string> {
  const document = await getDocument({ data: pdf, verbosity: 0 }).promise;
  const { items } = await (await document.getPage(1)).getTextContent();
  return items.map((item) => ("str" in item ? item.str : "")).join("");
}
