import { expect, test } from "vitest";
import type { Audience, Channel } from "../../../domain/audience.ts";
import { createContact } from "../../../service/contacts/contacts.ts";
import { registerCompaniesHandlers } from "../companies.ts";
import { registerRecordsHandlers } from "../records/index.ts";
import { registerTagsHandlers } from "../tags/index.ts";
import { testDesktop } from "../testing.ts";
import { registerContactsHandlers } from "./index.ts";

test("an audience has only contacts whom the channel can reach, in the order of the list", async () => {
  const { api, client } = await testDesktop(registerContactsHandlers, registerTagsHandlers);
  const lead = await api.tags.create({ name: "lead", color: "#16A34A" });
  const other = await api.tags.create({ name: "Other", color: "#16A34A" });
  const add = async (first_name: string, fields: object, tag?: { id: string }) => {
    const { id } = await api.contacts.create({ first_name, ...fields });
    if (tag) await api.tags.addToContact(id, tag.id);
    return id;
  };
  const email = "a@far.test";
  const warm = await add("Warm", { email }, lead);
  const now = new Date().toISOString();
  client.account.write((tx) => tx.run("UPDATE contacts SET last_contacted_at = ?", now));
  const cold = await add("Cold", { email, phone_secondary: "+14165550111" }, lead);
  const mute = await add("Mute", {}, lead);
  const apart = await add("Apart", { email }, other);
  const ids = (audience: Audience, channel: Channel = "email") =>
    api.contacts.audience(channel, audience);
  expect(await ids({ kind: "preset", id: "all" })).toEqual([apart, cold, warm]);
  expect(await ids({ kind: "preset", id: "leads" })).toEqual([cold, warm]);
  expect(await ids({ kind: "preset", id: "cold" })).toEqual([cold]);
  expect(await ids({ kind: "preset", id: "all" }, "phone")).toEqual([cold]);
  expect(await ids({ kind: "selected", contactIds: [warm, mute, apart] })).toEqual([apart, warm]);
  expect(await ids({ kind: "tags", tagIds: [lead.id, other.id] })).toEqual([apart, cold, warm]);
  expect(await ids({ kind: "filter", tagName: "other" })).toEqual([]);
  const reach = { all: 3, priority: 0, leads: 2, cold: 1 };
  expect(await api.contacts.audienceReach("email")).toEqual(reach);
  expect(await api.contacts.tagReach("email")).toEqual({ [lead.id]: 2, [other.id]: 1 });
  expect(await api.contacts.pick("", "phone")).toMatchObject([{ id: cold }]);
});

test("a contact has its linked records, tags and fields, in the list, by itself and after a change", async () => {
  const { api, client } = await testDesktop(
    registerContactsHandlers,
    registerCompaniesHandlers,
    registerRecordsHandlers,
    registerTagsHandlers,
  );
  const company = await api.companies.create({ name: "Óptica" });
  const created = await api.contacts.create({
    first_name: 'Ana "A"',
    phone: "(416) 555-0123",
    company_id: company.id,
  });
  const tag = await api.tags.create({ name: "VIP", color: "#16A34A" });
  await api.tags.addToContact(created.id, tag.id);
  await api.customFields.create({ entity: "contact", field_type: "text", label: "Size" });
  await api.customFields.setValues("contact", created.id, { size: "L" }, {});
  await api.contactAddresses.create(created.id, { city: "Porto", country: "" });
  await client.call("POST", "/deals", { title: "Roof", value_cents: 500, contact_id: created.id });
  client.account.write((tx) =>
    tx.run(
      `INSERT INTO comm_optout_contacts (id, user_id, phone_number, created_at, updated_at)
       VALUES ('a', '', '+14165550123', '', '')`,
    ),
  );

  const [listed] = await api.contacts.list();
  expect(listed).toMatchObject({
    first_name: 'Ana "A"',
    last_name: null,
    phone: "+14165550123",
    company_name: "Óptica",
    deal_value_cents: 500,
    tags: [{ id: tag.id, name: "VIP", color: "#16A34A" }],
    status: { name: "Lead", is_default: true },
    custom_field_values: '{"size":"L"}',
    unsubscribed_channels: ["sms"],
  });
  expect(JSON.parse(listed?.addresses_json ?? "")).toMatchObject([
    { city: "Porto", country: null, is_primary: 1, label: "Other" },
  ]);
  expect(await api.contacts.get(created.id)).toEqual(listed);
  expect(await api.contacts.update(created.id, { status_id: null }, {})).toEqual({
    ...listed,
    status: null,
    status_id: null,
  });
  expect(await api.contacts.pickerList()).toMatchObject([{ company_name: "Óptica", tags: [{}] }]);

  const people = async (query: string) => (await api.contacts.list({ query })).length;
  await api.companies.update(company.id, { name: "Lunettes" }, {});
  expect([await people("lunettes"), await people("optica")]).toEqual([1, 0]);

  await api.companies.delete(company.id);
  expect(await api.contacts.get(created.id)).toMatchObject({ company_name: null });
  expect(await api.contacts.get("unknown")).toBeNull();
});

test("names are sorted correctly with accents, and a search finds Chinese names without a space", async () => {
  const { api } = await testDesktop(registerContactsHandlers);
  for (const [first_name, last_name] of [
    ["Zoe"],
    ["Élodie"],
    ["Adam"],
    ["太郎", "山田"],
  ] as const) {
    await api.contacts.create({ first_name, last_name });
  }
  const names = async (query?: string) =>
    (await api.contacts.list({ query })).map(({ first_name }) => first_name);
  expect(await names()).toEqual(["Adam", "Élodie", "Zoe", "太郎"]);
  expect(await names("山田太郎")).toEqual(["太郎"]);
  expect((await api.contacts.pick("山田太郎")).map(({ first_name }) => first_name)).toEqual([
    "太郎",
  ]);
});

test("a search finds contacts that contain all its words, in names, addresses or phone numbers", async () => {
  const { api } = await testDesktop(registerContactsHandlers, registerRecordsHandlers);
  const add = async (first_name: string, more: object = {}) =>
    (await api.contacts.create({ first_name, ...more })).id;
  const zoe = await add("Zoé", { last_name: "Ruiz", position: "Chef d'équipe" });
  await add("Bob", { email: "bob_1%@example.test", phone: "call 416-555.0123 at noon" });
  await api.contactAddresses.create(zoe, { street: "5 Rue É" });

  const found = async (query: string) =>
    (await api.contacts.list({ query })).map((contact) => contact.first_name).join();
  expect(await Promise.all(["", " ", "zoe RUIZ", "ruiz equipe", "rue ruiz"].map(found))).toEqual([
    "Bob,Zoé",
    "Bob,Zoé",
    "Zoé",
    "Zoé",
    "Zoé",
  ]);
  expect(await Promise.all(["%", "_", "bob ruiz", "55-50", "555x", "12"].map(found))).toEqual([
    "Bob",
    "Bob",
    "",
    "Bob",
    "",
    "",
  ]);
  await add("Ann", { phone: "+44 7700 900307" });
  const sameNumber = ["+44 7700 900307", "07700 900 307", "0770", "07 70 0"];
  expect(await Promise.all(sameNumber.map(found))).toEqual(Array(4).fill("Ann"));
  await add("Eve", { phone: "(415) 555-0123", city: "Montréal" });
  const numbers = ["415 0123", "0123 415", "415 0124", "41 23", "montreal 415"];
  expect(await Promise.all(numbers.map(found))).toEqual(["Eve", "Eve", "", "", "Eve"]);
  const quick = async (text: string) => (await api.contacts.search(text)).length;
  expect(await Promise.all(["zoe ru", "equipe", "555 01", " "].map(quick))).toEqual([1, 0, 2, 0]);
  expect(await api.contacts.list({ query: "word ".repeat(200_000) })).toEqual([]);
});

test("lists can be sorted and split into pages, and empty values come last", async () => {
  const { api, client } = await testDesktop(registerContactsHandlers);
  for (const [first_name, city, phones] of [
    ["b", "x", { phone_secondary: "416 555 0101" }],
    ["C", null, {}],
    ["a", "Y", { phone: "416 555 0102", phone_secondary: "416 555 0100" }],
  ] as const) {
    await api.contacts.create({ first_name, city, ...phones });
  }
  const order = async (orderBy?: string, orderDir?: string, more = {}) =>
    (await api.contacts.list({ orderBy, orderDir, ...more })).map((row) => row.first_name).join("");
  expect(await order()).toBe("abC");
  expect(await order("none", "DESC")).toBe("abC");
  expect(await order("name", "desc")).toBe("Cba");
  expect(await order("city")).toBe("baC");
  expect(await order("city", "desc")).toBe("abC");
  expect(await order("phone")).toBe("baC");
  expect(await order("name", "asc", { limit: 1, offset: 1 })).toBe("b");
  for (const key of ["company", "email", "tags", "value", "last_contacted_at"]) {
    expect(await order(key)).toHaveLength(3);
  }
  expect(await api.contacts.count()).toBe(3);
  expect(client.account.get("SELECT count(*) AS n FROM contacts")).toEqual({ n: 3 });
});

test("duplicates have the same email, or the same last ten digits of a phone number", async () => {
  const { api } = await testDesktop(registerContactsHandlers);
  const { id } = await api.contacts.create({
    first_name: "a",
    email: "A@example.test",
    phone_secondary: "+1 416 555 0123",
  });
  const count = async (probe: object) => (await api.contacts.findDuplicates(probe)).length;
  expect(await count({ email: " a@EXAMPLE.test ", phone: null })).toBe(1);
  expect(await count({ phone: "(416) 555 0123" })).toBe(1);
  expect(await count({ phone: "5550123" })).toBe(0);
  expect(await count({ email: "a@example.test", excludeId: id })).toBe(0);
  expect(await count({ email: " ", phone: "x" })).toBe(0);
});

test("1001 contacts that were deleted together can be restored together", async () => {
  const { api, client } = await testDesktop(registerContactsHandlers, registerRecordsHandlers);
  const ids = client.account.write((tx) =>
    Array.from({ length: 1001 }, (_, i) => createContact(tx, { first_name: `${i}` }).id),
  );
  expect(await api.contacts.bulkUpdate(ids, { set: { city: "Porto" } })).toEqual({
    ok: true,
    updated: 1001,
    skipped: 0,
  });
  const { deleted, stamps = [] } = await api.contacts.bulkDelete(ids);
  expect([deleted, stamps.length, await api.contacts.count()]).toEqual([1001, 1, 0]);
  expect(await api.recentlyDeleted.list("contacts", { limit: 7.9 })).toMatchObject({ total: 1001 });
  expect(await api.recentlyDeleted.restoreDelete("contacts", stamps[0] ?? "")).toEqual({
    restored: 1001,
  });
  expect(await api.contacts.count()).toBe(1001);

  await expect(api.recentlyDeleted.list("users" as "deals")).rejects.toThrow("Unknown entity");
  await expect(api.recentlyDeleted.restoreDelete("deals", " ")).rejects.toThrow("is required");
});
