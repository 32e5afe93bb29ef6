import { expect, test } from "vitest";
import type { PreviewEntityReply } from "../../domain/api/import.ts";
import { testService } from "../testing.ts";
import { importRows } from "./testing.ts";

test("the customer of a deal may be a company, and a value that can't be read goes into the notes", async () => {
  const client = await testService().signUp();
  await client.call("POST", "/companies", { name: "Acme" });
  const rows = [
    { title: "Roof", contact: "ACME", value: "RM 1,500" },
    { title: "Wall", contact: "Nobody", value: "2 million", notes: "Steep" },
    // Without another title, a deal is called like its customer.
    { title: "Acme" },
  ];
  expect(await importRows<PreviewEntityReply>(client, "deals/preview", rows)).toMatchObject({
    create: 3,
    contacts_not_found: 1,
    bad_values: 1,
  });
  await importRows(client, "deals", rows);
  expect(await importRows(client, "deals", rows)).toMatchObject({ created: 0, updated: 3 });
  const deals = `SELECT title, value_cents AS value, d.notes, c.name AS company
    FROM deals d LEFT JOIN companies c ON c.id = d.company_id ORDER BY title`;
  expect(client.account.all(deals)).toEqual([
    { title: "Acme", value: 0, notes: null, company: "Acme" },
    { title: "Roof", value: 150_000, notes: null, company: "Acme" },
    { title: "Wall", value: 0, notes: "Steep\nValue: 2 million", company: null },
  ]);
});

test("custom number fields are read as people in the account's country write them", async () => {
  const client = await testService().signUp();
  await client.call("PATCH", "/me", { timezone: "Europe/Berlin" });
  await client.call("POST", "/custom-fields", {
    entity_type: "company",
    name: "Size",
    type: "number",
  });
  const written = { "12.000 EUR": "12000", "12.000": "12000", "12,5": "12.5", "0012": "0012" };
  const rows = Object.keys(written).map((size) => ({ name: size, custom_fields: { size } }));
  for (const _ of [1, 2]) await importRows(client, "companies", rows);
  const values = "SELECT value FROM custom_field_values ORDER BY rowid";
  expect(client.account.all(values)).toEqual(Object.values(written).map((value) => ({ value })));
});
