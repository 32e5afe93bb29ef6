import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import type { ContactRecord, DuplicateGroup } from "../../domain/api/contacts.ts";
import type { AddressesReply } from "../../domain/api/records.ts";
import type { CustomFieldReply } from "../../domain/api/tags.ts";
import { insert, softDelete } from "../core/store/account.ts";
import { tablesWhere } from "../core/store/tables.ts";
import { type Client, testService } from "../testing.ts";
import { contactById, createContact } from "./contacts.ts";
import { dropDoubledCodes, readNumbers } from "./numbers.ts";

async function add(client: Client, fields: object): Promise<string> {
  const { body } = await client.call<{ contact: ContactRecord }>("POST", "/contacts", fields);
  return body.contact.id;
}

test("a repeated change publishes its events only once", async () => {
  const client = await testService().signUp();
  const id = await add(client, { first_name: "Ana", phone: "416 555 0123" });
  const patch = { last_name: " Ruiz ", phone: "+14165550123", notes: " ", status_id: null };
  await client.call("PATCH", `/contacts/${id}`, patch);
  const { body } = await client.call("PATCH", `/contacts/${id}`, patch);
  expect(body.contact).toMatchObject({ last_name: "Ruiz", notes: null, status_id: null });

  const home = { city: "Porto", is_primary: true };
  const addresses = `/contacts/${id}/addresses`;
  const made = await client.call<AddressesReply>("POST", addresses, home);
  await client.call("PATCH", `${addresses}/${made.body.addresses[0]?.id}`, home);
  const events = client.account.all<{ name: string }>("SELECT name FROM events ORDER BY rowid");
  expect(events.map((event) => event.name)).toEqual([
    "contact.created",
    "contact.updated",
    "contact.status_changed",
    "contact.updated",
  ]);
});

test.each([
  ["POST", "/contacts", { first_name: "x".repeat(1_000_000) }, "First name is longer than"],
  ["POST", "/contacts", { company_id: "another's" }, "Company is no longer there"],
  ["POST", "/contacts", { first_name: "a", custom_fields: { no: "x" } }, 'no field "no"'],
  ["POST", "/contacts/bulk-update", { ids: [], set: { email: "x" } }, "Set: "],
  ["POST", "/contacts/merge", { keep_id: "a", merge_ids: [] }, "Merge ids: "],
  ["POST", "/companies", { name: " " }, "Name is missing."],
])("%s %s names the faulty field and stores nothing", async (method, path, body, message) => {
  const client = await testService().signUp();
  const reply = await client.call(method, path, body);
  expect(reply).toMatchObject({ status: 400, body: { message: expect.stringContaining(message) } });
  expect(client.account.all("SELECT id FROM contacts")).toEqual([]);
});

test("consent is stored for each channel, and needs a date that exists and has come", async () => {
  const client = await testService().signUp();
  const id = await add(client, { first_name: "Ana" });
  const put = (record: object) => client.call("PUT", `/contacts/${id}/consent`, record);
  await put({ channel: "sms", wording: "by phone", given_at: "2027-02-27" });
  const { body } = await put({ channel: "sms", wording: " at the fair ", given_at: "2027-02-28" });
  const sms = { given_at: "2027-02-28", source: "user", wording: "at the fair" };
  expect(body).toEqual({ consent: { sms } });
  for (const given_at of ["2027-02-30", "soon", "2028-01-01"]) {
    expect((await put({ channel: "email", given_at })).body.message).toMatch(/^Given at /);
  }
  const cleared = await client.call("DELETE", `/contacts/${id}/consent?channel=sms`);
  expect(cleared.body).toEqual({ consent: {} });
});

test("duplicates are found by email and by number, however they are written", async () => {
  const client = await testService().signUp();
  await add(client, { first_name: "c", phone_secondary: "4165550123", phone: "102" });
  await add(client, { first_name: "a", email: "A@x.test", phone: "416 555 0123" });
  await add(client, { first_name: "b", email: "a@X.test", phone: "102" });
  await add(client, { first_name: "d", phone_secondary: "+33478123456", phone: "+33612345678" });
  await add(client, { first_name: "e", phone_secondary: "+33 4 78 12 34 56" });
  const { body } = await client.call<{ groups: DuplicateGroup[] }>(
    "GET",
    "/contacts/duplicate-groups",
  );
  const seen = body.groups.map(({ on, match, size, contacts }) => [
    `${on} ${match}`,
    size,
    contacts.map((contact) => contact.first_name).join(""),
  ]);
  expect(seen).toEqual([
    ["email a@x.test", 2, "ab"],
    ["phone +33478123456", 2, "de"],
    ["phone +14165550123", 2, "ac"],
  ]);
  expect(body.groups[1]?.contacts.map(({ phone }) => phone)).toEqual([
    "+33612345678",
    "+33478123456",
  ]);
});

test("a merge moves everything that names the merged contact, and fills blanks only", async () => {
  const client = await testService().signUp();
  const { account } = client;
  await client.call("POST", "/custom-fields", {
    name: "Size",
    entity_type: "contact",
    type: "text",
  });
  const keep = await add(client, { first_name: "Ana", email: "ana@x.test", city: "Porto" });
  const other = await add(client, {
    first_name: "Anna",
    email: "anna@x.test",
    city: "Lyon",
    phone: "4165550188",
    phone_secondary: "4165550123",
    primary_phone: "phone_secondary",
    position: "Chef",
    notes: "Tall",
    custom_fields: { size: "L" },
  });
  const companies: string[] = [];
  for (const name of ["Roofs", "Stairs"]) {
    const { body } = await client.call<{ company: { id: string } }>("POST", "/companies", { name });
    companies.push(body.company.id);
  }
  await client.call("PATCH", `/contacts/${keep}`, { company_id: companies[0] });
  const third = await add(client, {
    first_name: "Ann",
    phone: "4165550123",
    phone_secondary: "4165550199",
    company_id: companies[1],
    custom_fields: { size: "S" },
  });
  const tag = await client.call<{ tag: { id: string } }>("POST", "/tags", { name: "VIP" });
  for (const id of [keep, other]) {
    await client.call("PATCH", `/contacts/${id}/tags`, { add: [tag.body.tag.id] });
    await client.call("POST", `/contacts/${id}/addresses`, {
      street: "1 Same",
      city: id === keep ? "Porto" : "Lyon",
    });
  }
  account.write((tx) => {
    insert(tx, "sms_messages", { thread_key: `c:${other}`, contact_id: other, direction: "in" });
    insert(tx, "campaign_unsubscribes", { contact_id: other, channel: "sms" });
    for (const contact_id of [other, third]) {
      const file = contact_id === other ? "first" : "second";
      insert(tx, "contact_photos", { contact_id, content_type: "image/png", size_bytes: 1, file });
    }
  });
  await client.call("POST", "/deals", { title: "Roof", contact_id: other });
  const include_contacts = [keep, other];
  await client.call("POST", "/campaigns", { name: "News", audience_filter: { include_contacts } });
  const call = { type: "ilvy_call", config: { contact_id: other } };
  await client.call("POST", "/workflows", { name: "Call", trigger_type: "manual", steps: [call] });

  const merge = { keep_id: keep, merge_ids: [other, third] };
  expect((await client.call("POST", "/contacts/merge", merge)).body).toEqual({ merged: 2 });
  const { body } = await client.call("GET", `/contacts/${keep}`);
  expect(body.contact).toMatchObject({
    first_name: "Ana",
    email: "ana@x.test",
    city: "Porto",
    phone: "+14165550188",
    phone_secondary: "+14165550123",
    primary_phone: "phone_secondary",
    position: "Chef",
    notes: "Tall",
    tags: [{ name: "VIP" }],
    custom_fields: [{ value: "L" }],
  });
  expect(account.all("SELECT body FROM notes ORDER BY rowid")).toEqual([
    { body: "Merged from Anna:\nEmail: anna@x.test\nCity: Lyon" },
    { body: "Merged from Ann:\nPhone: +14165550199\nCompany: Stairs\nSize: S" },
  ]);
  expect(account.get("SELECT thread_key FROM sms_messages")).toEqual({ thread_key: `c:${keep}` });
  expect(account.all("SELECT contact_id, file FROM contact_photos")).toEqual([
    { contact_id: keep, file: "first" },
  ]);
  expect(account.all("SELECT entity_id, name, file FROM record_files")).toEqual([
    { entity_id: keep, name: "Photo of Ann.png", file: "second" },
  ]);
  expect(account.all("SELECT id FROM contact_addresses WHERE is_primary = 1")).toHaveLength(1);

  expect(account.get("SELECT audience_filter FROM campaigns")).toEqual({
    audience_filter: JSON.stringify({ include_contacts: [keep] }),
  });
  expect(account.get<{ steps: string }>("SELECT steps FROM workflows")?.steps).toContain(keep);

  // Past events keep what was true when they happened.
  for (const table of tablesWhere(account.tables, ({ backup }) => backup !== "none")) {
    expect(`${table}: ${JSON.stringify(account.all(`SELECT * FROM ${table}`))}`).not.toContain(
      other,
    );
  }
  expect((await client.call("POST", "/contacts/restore", { ids: [other] })).body.restored).toBe(0);
  // A repeated request gets the same reply.
  expect((await client.call("POST", "/contacts/merge", merge)).body).toEqual({ merged: 2 });
});

test("a tag that is restored after a merge is there only once", async () => {
  const client = await testService().signUp();
  const { tag } = (await client.call<{ tag: { id: string } }>("POST", "/tags", { name: "VIP" }))
    .body;
  const ids = await Promise.all(["a", "b"].map((first_name) => add(client, { first_name })));
  for (const id of ids) await client.call("PATCH", `/contacts/${id}/tags`, { add: [tag.id] });
  await client.call("DELETE", `/tags/${tag.id}`);
  await client.call("POST", "/contacts/merge", { keep_id: ids[0], merge_ids: [ids[1]] });
  await client.call("POST", "/undo", { kind: "tags", ids: [tag.id] });
  expect((await client.call("GET", `/contacts/${ids[0]}`)).body.contact).toMatchObject({
    tags: [{ name: "VIP" }],
  });
});

test("a custom field that is restored after a merge has one value, also if a merged contact was deleted for a while", async () => {
  const { call, account } = await testService().signUp();
  const field = { entity_type: "contact", name: "Size", type: "text" };
  const { custom_field } = (await call<CustomFieldReply>("POST", "/custom-fields", field)).body;
  const ids = ["S", "L"].map((size) =>
    account.write((tx) => createContact(tx, { custom_fields: { size } }).id),
  );
  await call("DELETE", `/contacts/${ids[1]}`);
  await call("DELETE", `/custom-fields/${custom_field.id}`);
  await call("POST", "/contacts/restore", { ids: [ids[1]] });
  await call("POST", "/contacts/merge", { keep_id: ids[0], merge_ids: [ids[1]] });
  await call("POST", "/undo", { kind: "custom_fields", ids: [custom_field.id] });
  const values = "SELECT entity_id AS id FROM custom_field_values WHERE deleted_at IS NULL";
  expect(account.all(values)).toEqual([{ id: ids[0] }]);
});

test("an interrupted merge has moved some contacts completely, and continues when it is repeated", async () => {
  const client = await testService().signUp();
  const { account } = client;
  const [keep_id = "", ...merge_ids] = await Promise.all(
    Array.from({ length: 20 }, (_, n) => add(client, { first_name: `Ana ${n}` })),
  );
  const created_at = "2020-01-01T00:00:00.000Z";
  account.write((tx) => {
    for (const contact_id of merge_ids) {
      for (let n = 0; n < 50; n++) {
        const sent = { created_at, direction: "outbound", status: "delivered" };
        insert(tx, "sms_messages", { ...sent, contact_id, thread_key: `c:${contact_id}` });
      }
    }
  });
  const merge = () => client.call("POST", "/contacts/merge", { keep_id, merge_ids });
  const others = () =>
    account.all<{ texts: number }>(
      `SELECT (SELECT count(*) FROM sms_messages WHERE contact_id = c.id) AS texts FROM contacts c
       WHERE id <> ? AND deleted_at IS NULL`,
      keep_id,
    );

  const merging = merge();
  const texts = "SELECT contact_id AS id, count(*) AS n FROM sms_messages WHERE deleted_at IS NULL";
  const isBegun = () => account.get(`${texts} AND contact_id = ?`, keep_id)?.n;
  while (!isBegun()) await setImmediate();
  account.write((tx) => softDelete(tx, "contacts", keep_id));
  expect((await merging).status).toBe(404);
  expect(others().length).toBeGreaterThan(0);
  expect(others().filter(({ texts }) => texts !== 50)).toEqual([]);

  await client.call("POST", "/contacts/restore", { ids: [keep_id] });
  expect((await merge()).body).toEqual({ merged: 19 });
  expect(account.all(`${texts} GROUP BY 1`)).toEqual([{ id: keep_id, n: 950 }]);
});

test("a merge prefers chosen values to defaults, and notes the details that have no room", async () => {
  const client = await testService().signUp();
  const { account, call } = client;
  const make = async (path: string, body: object) =>
    Object.values((await call<Record<string, { id: string }>>("POST", path, body)).body)[0]?.id ??
    "";
  const past = await make("/contact-statuses", { name: "Former client" });
  const vip = await make("/contact-statuses", { name: "Regular" });
  const [gone, oak] = [
    await make("/companies", { name: "Gone" }),
    await make("/companies", { name: "Oak" }),
  ];
  const keep = await add(client, {
    first_name: "Ana",
    company_id: gone,
    phone_secondary: "4165550100",
  });
  await call("DELETE", `/companies/${gone}`);
  const other = await add(client, {
    first_name: "Ana",
    status_id: past,
    company_id: oak,
    phone: "4165550199",
  });
  const third = await add(client, { first_name: "Ann", status_id: vip });
  const bill = (contact_id: string, fields: object) =>
    make("/billing-profiles", { contact_id, ...fields });
  await bill(keep, { billing_address: "1 Main St", payment_terms_days: 0 });
  await bill(other, { billing_address: "2 Oak St", tax_id: "BE 123", payment_terms_days: 14 });

  await call("POST", "/contacts/merge", { keep_id: keep, merge_ids: [other, third] });
  expect((await call("GET", `/contacts/${keep}`)).body.contact).toMatchObject({
    status: { name: "Former client" },
    company_name: "Oak",
    phone: "+14165550199",
    primary_phone: "phone_secondary",
  });
  const billing = account.get(
    "SELECT billing_address, tax_id, payment_terms_days AS days FROM billing_profiles",
  );
  expect(billing).toEqual({ billing_address: "1 Main St", tax_id: "BE 123", days: 0 });
  expect(account.all("SELECT body FROM notes ORDER BY rowid")).toEqual([
    { body: "Merged from Ana:\nBilling address: 2 Oak St\nDays to pay: 14" },
    { body: "Merged from Ann:\nStatus: Regular" },
  ]);
});

test("numbers that were stored as typed are read by the account's country", async () => {
  const client = await testService().signUp();
  const typed = ["030 123456", "0171 2345678", "+19055550172", "ask Ada"];
  for (const phone of typed) await add(client, { first_name: "Cy", phone });
  await client.call("PATCH", "/me", { timezone: "Europe/Berlin" });
  client.account.write(readNumbers);
  expect(client.account.all("SELECT phone, phone_digits AS digits FROM contacts")).toEqual([
    { phone: "+4930123456", digits: "4930123456" },
    { phone: "+491712345678", digits: "491712345678" },
    { phone: "+19055550172", digits: "19055550172" },
    { phone: "ask Ada", digits: null },
  ]);
});

test("numbers lose a country code that they have twice", async () => {
  const client = await testService().signUp();
  const stored = [
    "+49491712345678",
    "+49492216123456",
    "+6262812345678",
    "+6262213456789",
    "+38338343201234",
    // Real numbers in Leer (Germany) and Pematang Siantar (Indonesia).
    "+4949179791234",
    "+626221234567",
  ];
  for (const phone of stored) await add(client, { first_name: "Cy", phone });
  client.account.write(dropDoubledCodes);
  expect(client.account.all("SELECT phone, phone_digits AS digits FROM contacts")).toEqual([
    { phone: "+491712345678", digits: "491712345678" },
    { phone: "+492216123456", digits: "492216123456" },
    { phone: "+62812345678", digits: "62812345678" },
    { phone: "+62213456789", digits: "62213456789" },
    { phone: "+38343201234", digits: "38343201234" },
    { phone: "+4949179791234", digits: "4949179791234" },
    { phone: "+626221234567", digits: "626221234567" },
  ]);
});

test.each([
  [{ first_name: "(416) 555-0188", phone: "4165550188" }, "Ana Reyes"],
  [{ first_name: "a.r", email: "a.r@x.test" }, "Ana Reyes"],
  [{ first_name: "Anita" }, "Anita Reyes"],
])("%j merged with Ana Reyes is called %s", async (contact, name) => {
  const client = await testService().signUp();
  const keep_id = await add(client, contact);
  // A number that can't be read stays as it was typed.
  const phone = "0 416 555 0188";
  const other = await add(client, { first_name: "Ana", last_name: "Reyes", phone });
  await client.call("POST", "/contacts/merge", { keep_id, merge_ids: [other] });
  const { first_name, last_name, ...kept } = contactById(client.account, keep_id);
  expect(`${first_name} ${last_name}`).toBe(name);
  expect(kept.phone_secondary).toBe(null);
});

test("a bulk change is logged with the former values, and can be undone as a whole", async () => {
  const client = await testService().signUp();
  const { account, call } = client;
  const ids = [
    await add(client, { first_name: "Ada", city: "Leeds" }),
    await add(client, { first_name: "Ben" }),
  ];
  const batch_id = "0190d5a0-0000-7000-8000-000000000001";
  await call("POST", "/contacts/bulk-update", { ids, set: { city: "" }, batch_id });
  await call("POST", "/contacts/bulk-update", { ids, set: { status: "" } });
  const entries = account.all<{ metadata: string }>(
    "SELECT metadata FROM activity WHERE action = 'edited_with_others' ORDER BY rowid",
  );
  expect(entries.map(({ metadata }) => JSON.parse(metadata))).toMatchObject([
    { name: "Ada", field: "City", before: "Leeds", after: null },
    { name: "Ada", field: "Status", before: "Lead", after: null },
    { name: "Ben", field: "Status", before: "Lead", after: null },
  ]);
  await call("POST", `/batches/${batch_id}/undo`);
  const last = account.get<{ metadata: string }>(
    "SELECT metadata FROM activity ORDER BY rowid DESC LIMIT 1",
  );
  expect(JSON.parse(last?.metadata ?? "")).toEqual({
    name: "Ada",
    field: "City",
    before: null,
    after: "Leeds",
  });
  expect(account.all("SELECT city, status_id FROM contacts ORDER BY first_name")).toEqual([
    { city: "Leeds", status_id: null },
    { city: null, status_id: null },
  ]);
});
