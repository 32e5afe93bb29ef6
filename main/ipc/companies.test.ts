import { expect, test } from "vitest";
import { registerCompaniesHandlers } from "./companies.ts";
import { registerContactsHandlers } from "./contacts/index.ts";
import { registerDealsHandlers } from "./deals.ts";
import { registerRecordsHandlers } from "./records/index.ts";
import { testDesktop } from "./testing.ts";

test("a company has its people, deals and revenue, also after it was deleted and restored", async () => {
  const { api } = await testDesktop(
    registerCompaniesHandlers,
    registerContactsHandlers,
    registerRecordsHandlers,
    registerDealsHandlers,
  );
  const { id } = await api.companies.create({ name: "Café Łódź", city: "Lyon" });
  const empty = await api.companies.create({ name: "a" });
  await api.contacts.create({ first_name: "Zoe", company_id: id });
  const won = (await api.deals.stages.list()).find((stage) => stage.is_won === 1)?.id;
  await api.deals.create({ title: "won", value_cents: 700, company_id: id, stage_id: won });
  await api.deals.create({ title: "open", value_cents: 900, company_id: id });
  await api.companyAddresses.create(id, { street: "1 Élan", country: "France" });

  const [first, listed] = await api.companies.list();
  expect(first).toMatchObject({ id: empty.id, contact_count: 0, revenue_cents: 0, tags: [] });
  expect(listed).toMatchObject({
    contact_count: 1,
    deal_count: 2,
    revenue_cents: 700,
    address_search: "1 Élan France",
    last_activity_at: expect.any(String),
  });
  const found = async (text: string) => (await api.companies.search(text)).length;
  expect(await Promise.all(["cafe", "LYON", "elan", "%", " "].map(found))).toEqual([1, 1, 1, 0, 0]);
  expect(await api.companies.get(id)).toMatchObject({ contacts: [{ first_name: "Zoe" }] });

  const { stamps = [] } = await api.companies.bulkDelete([id]);
  expect(await api.companies.get(id)).toBeNull();
  expect(await api.contacts.list()).toMatchObject([{ company_id: id, company_name: null }]);
  await api.recentlyDeleted.restoreDelete("companies", stamps[0] ?? "");
  expect(await api.companies.list()).toEqual([first, listed]);
});

test("a record has one primary address: first the first one, and after its deletion the oldest", async () => {
  const { api } = await testDesktop(registerCompaniesHandlers, registerRecordsHandlers);
  const { id } = await api.companies.create({ name: "a" });
  const addresses = api.companyAddresses;
  const [a = "", b = "", c = ""] = [
    await addresses.create(id, { street: "a" }),
    await addresses.create(id, { street: "b", label: "work", country: "" }),
    await addresses.create(id, { street: "c", is_primary: true }),
  ].map((address) => address?.id);
  const order = async () =>
    (await addresses.list(id)).map(({ street, is_primary }) => `${street}${is_primary}`).join(" ");
  expect(await order()).toBe("c1 a0 b0");
  expect(await addresses.update(b, { is_primary: 1, street: "B", before: {} })).toMatchObject({
    label: "work",
    country: null,
  });
  expect(await order()).toBe("B1 a0 c0");
  expect(await addresses.delete(b)).toEqual({ ok: true });
  expect(await order()).toBe("a1 c0");
  expect(await addresses.makePrimary(c)).toMatchObject([{ street: "c" }, { street: "a" }]);

  expect(await addresses.update(b, { street: "x", before: {} })).toBeNull();
  expect(await addresses.delete("unknown")).toEqual({ ok: true });
  expect((await addresses.list(id)).find((address) => address.id === a)?.country).toBe("Canada");
  await expect(addresses.create("unknown", {})).rejects.toMatchObject({ code: "NOT_FOUND" });
  expect(await addresses.list("unknown")).toEqual([]);
});

test("a very long note is refused, and the next request works", async () => {
  const { api } = await testDesktop(registerCompaniesHandlers);
  const notes = "x".repeat(3_000_000);
  await expect(api.companies.create({ name: "a", notes })).rejects.toThrow("larger than 2 MB");
  expect(await api.companies.create({ name: "b" })).toMatchObject({ name: "b" });
});
