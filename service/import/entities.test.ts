import { expect, test } from "vitest";
import type {
  ImportEntityReply,
  PreviewEntityReply,
  UndoneReply,
} from "../../domain/api/import.ts";
import { testService } from "../testing.ts";
import { importRows } from "./testing.ts";

test("companies are found by name, and keep their address and the values that the file lacks", async () => {
  const client = await testService().signUp();
  const rows = [
    { name: "Acme", industry: "Roofs", street: "1 Main St", tags: ["vip"], notes: "Gate 4411" },
    { name: "ACME ", city: "Leeds", street: "2 Side St", notes: "Pays late" },
    { city: "Nowhere" },
  ];
  expect(await importRows<PreviewEntityReply>(client, "companies/preview", rows)).toEqual({
    create: 1,
    update: 0,
    skip: 1,
    repeats_in_file: 1,
    addresses: 1,
    sample: [
      { name: "Acme", industry: "Roofs" },
      { name: "ACME", city: "Leeds" },
      { city: "Nowhere" },
    ],
    left_out: [],
  });
  await importRows(client, "companies", rows);
  expect(await importRows<ImportEntityReply>(client, "companies", rows)).toMatchObject({
    created: 0,
    updated: 1,
    skipped: 1,
  });
  const { account } = client;
  expect(account.all("SELECT name, industry, city, notes FROM companies")).toEqual([
    { name: "Acme", industry: "Roofs", city: "Leeds", notes: "Gate 4411\nPays late" },
  ]);
  expect(account.all("SELECT street FROM company_addresses")).toEqual([{ street: "1 Main St" }]);
  expect(account.all("SELECT name FROM tags ORDER BY name")).toEqual([
    { name: "imported" },
    { name: "vip" },
  ]);
});

test("a company gets its whole address from the usual columns, and a later file completes it", async () => {
  const client = await testService().signUp();
  const addresses = () =>
    client.account
      .all<Record<string, string>>("SELECT * FROM company_addresses WHERE deleted_at IS NULL")
      .map((row) => [row.street, row.city, row.province, row.postal_code].join(", "));
  const place = { city: "Toronto", state: "ON", postal_code: "M4B 1B3" };
  const acme = { name: "Acme", street: "12 Main St", ...place };
  const whole = "12 Main St, Suite 4, Toronto, ON, M4B 1B3";
  await importRows(client, "companies", [acme]);
  const batch_id = "0190d5a0-0000-7000-8000-000000000001";
  await importRows(client, "companies", [{ ...acme, street_2: "Suite 4" }], { batch_id });
  expect(addresses()).toEqual([whole]);
  const undo = () => client.call<UndoneReply>("POST", `/batches/${batch_id}/undo`);
  while ((await undo()).body.more);
  expect(addresses()).toEqual(["12 Main St, Toronto, ON, M4B 1B3"]);

  const rows = [
    { street_2: "Suite 4" },
    {},
    { street: "5 Elm Rd" },
    { street: null, city: "York" },
  ];
  for (const row of rows) {
    await importRows(client, "companies", [{ ...acme, ...row }]);
    expect(addresses()).toEqual([whole]);
  }

  await importRows(client, "companies", [{ name: "Holz", street: "Hauptstr.", street_2: "5" }]);
  expect(addresses()[1]).toMatch(/^Hauptstr. 5,/);

  const two = { street_2: "5 Elm Rd", city_2: "Guelph", postal_code_2: "N1H 2A1" };
  await importRows(client, "companies", [{ ...acme, name: "Oak", ...two }]);
  expect(addresses()[2]).toBe("12 Main St, Toronto, ON, M4B 1B3");
  expect(client.account.all("SELECT notes FROM companies WHERE name = 'Oak'")).toEqual([
    { notes: "5 Elm Rd, Guelph, N1H 2A1" },
  ]);
});

test("deals get their stage, person and company, and the same file adds none the second time", async () => {
  const client = await testService().signUp();
  await client.call("POST", "/contacts", { first_name: "Ada", email: "Ada@example.com" });
  const rent = { title: "Rent", value: "$1,200.50", contact_email: "ada@example.com" };
  const rows = [
    {
      ...rent,
      stage: "Closed Wón",
      contact_email: "Ada Reyes (ada@example.com)",
      company: "Acme",
      close_date: "3/14/2027",
    },
    rent,
    rent,
    {
      title: "Odd",
      value: "much",
      stage: "Dreams",
      contact_email: "x@example.com",
      close_date: "soon",
    },
    { value: "5" },
  ];
  expect(await importRows<PreviewEntityReply>(client, "deals/preview", rows)).toMatchObject({
    create: 4,
    skip: 1,
    new_companies: 1,
    contacts_not_found: 1,
    bad_values: 1,
    bad_dates: 1,
    unknown_stages: ["Dreams"],
  });
  expect(
    await importRows<PreviewEntityReply>(client, "deals/preview", [
      { title: "Roof", value: "1.200" },
    ]),
  ).toMatchObject({ left_out: ['Values such as "1.200" are taken for thousands.'] });
  expect(await importRows(client, "deals", rows)).toMatchObject({ created: 4, skipped: 1 });
  expect(await importRows(client, "deals", rows)).toMatchObject({ created: 0, updated: 4 });
  expect(
    client.account.all(
      `SELECT d.title, d.value_cents AS cents, d.close_date AS day, s.name AS stage, c.first_name AS person
       FROM deals d JOIN deal_stages s ON s.id = d.stage_id LEFT JOIN contacts c ON c.id = d.contact_id
       ORDER BY d.rowid`,
    ),
  ).toEqual([
    { title: "Rent", cents: 120050, day: "2027-03-14", stage: "Won", person: "Ada" },
    { title: "Rent", cents: 120050, day: null, stage: "New", person: "Ada" },
    { title: "Rent", cents: 120050, day: null, stage: "New", person: "Ada" },
    { title: "Odd", cents: 0, day: null, stage: "New", person: null },
  ]);
});

test("a deal's contact is found by name, among those with the email address or among all", async () => {
  const client = await testService().signUp();
  const fam = "info@fam.test";
  for (const [first_name, last_name, email] of [
    ["Mira", "Olsen", fam],
    ["Kai", "Olsen", fam],
    ["Ann", "Lee", null],
    ["Jo", "Park", null],
    ["Jo", "Park", "jo@x.test"],
    ["", "Roy", "roy@x.test"],
  ]) {
    await client.call("POST", "/contacts", { first_name, last_name, email });
  }
  const whose: [found: string, contact: string | null, email: string | null][] = [
    ["Kai Olsen", "Kai Olsen", fam],
    ["Kai Olsen", "Olsen, K.", fam],
    ["Mira Olsen", null, fam],
    ["", "Ida Olsen", fam],
    ["Ann Lee", "ann LEE", null],
    ["", "Jo Park", null],
    ["Jo Park", "Joseph Park", "jo@x.test"],
    ["Roy", "Roy", null],
    ["", null, null],
  ];
  const rows = whose.map(([, contact, contact_email], at) => ({
    title: `Job ${at}`,
    contact,
    contact_email,
  }));
  expect(await importRows<PreviewEntityReply>(client, "deals/preview", rows)).toMatchObject({
    contacts_not_found: 2,
  });
  await importRows(client, "deals", rows);
  expect(
    client.account.all(
      `SELECT d.title, trim(concat_ws(' ', c.first_name, c.last_name)) AS name
       FROM deals d LEFT JOIN contacts c ON c.id = d.contact_id ORDER BY d.title`,
    ),
  ).toEqual(rows.map(({ title }, at) => ({ title, name: whose[at]?.[0] })));
});

test("values are read in the account's currency, dates in the computer's order, and stages in other languages", async () => {
  const client = await testService().signUp();
  await client.call("PATCH", "/invoice-settings", { default_currency: "KWD" });
  const rows = [{ title: "Rent", value: "12.500", close_date: "05/03/2027", stage: "Gagné" }];
  expect(
    await importRows<PreviewEntityReply>(client, "deals", rows, { is_day_first: true }),
  ).toMatchObject({ created: 1, left_out: [] });
  const deals = `SELECT value_cents, close_date, s.name FROM deals
    JOIN deal_stages s ON s.id = stage_id`;
  expect(client.account.all(deals)).toEqual([
    { value_cents: 1250, close_date: "2027-03-05", name: "Won" },
  ]);
});
