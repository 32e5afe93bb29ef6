import { expect, test } from "vitest";
import { registerCompaniesHandlers } from "../companies.ts";
import { registerContactsHandlers } from "../contacts/index.ts";
import { registerDealsHandlers } from "../deals.ts";
import { registerTagsHandlers } from "../tags/index.ts";
import { testDesktop } from "../testing.ts";

const desktop = () =>
  testDesktop(
    registerContactsHandlers,
    registerCompaniesHandlers,
    registerDealsHandlers,
    registerTagsHandlers,
  );

test("a record has the same fields in a list, by itself and in the reply to a write", async () => {
  const { api } = await desktop();
  const company = await api.companies.create({ name: "Acme", city: "Leeds" });
  const company_id = company.id;
  const contact = await api.contacts.create({ first_name: "Ann", company_id });
  const deal = await api.deals.create({ title: "Roof", company_id, contact_id: contact.id });
  expect(await api.contacts.get(contact.id)).toEqual({ ...contact, deal_value_cents: 0 });
  expect(await api.deals.get(deal.id)).toEqual(deal);

  const changed = [
    await api.companies.update(company_id, { notes: "x" }, {}),
    await api.contacts.update(contact.id, { notes: "x" }, {}),
    await api.deals.update(deal.id, { notes: "x" }, {}),
  ];
  const lists = [api.companies.list(), api.contacts.list(), api.deals.list()];
  expect((await Promise.all(lists)).flat()).toEqual(changed);
  expect(await api.companies.get(company_id)).toMatchObject({ ...changed[0] });
});

test("two people can change different fields of a record, but not the same one", async () => {
  const { api } = await desktop();
  await api.customFields.create({ entity: "contact", field_type: "text", label: "Size" });
  const began = { phone: "+14165550123", city: null, custom_fields: { size: null } };
  const { id } = await api.contacts.create({ first_name: "Ann", phone: "416 555 0123" });

  const mine = { phone: "(416) 555-0199", custom_fields: { size: "L" } };
  const save = () => api.contacts.update(id, mine, began);
  await save();
  await api.contacts.update(id, { city: "Lyon" }, { city: "" });
  expect(await save()).toMatchObject({ phone: "+14165550199", city: "Lyon" });

  const theirs = { phone: "", city: "Rome", custom_fields: { size: "S" } };
  await expect(api.contacts.update(id, theirs, began)).rejects.toMatchObject({
    code: "CHANGED",
    present: { phone: "+14165550199", city: "Lyon", custom_fields: { size: "L" } },
  });
  expect(await api.contacts.get(id)).toMatchObject({ city: "Lyon" });
});

test("a picker first returns records whose name begins with the text", async () => {
  const { api } = await desktop();
  const company = await api.companies.create({ name: "Élan Roofs", city: "Leeds" });
  for (const name of ["Mia Annand", "Joanna Li", "Zoé Ann", "Anna Bell"]) {
    const [first_name, last_name] = name.split(" ");
    await api.contacts.create({ first_name, last_name, company_id: company.id });
  }
  const pickNames = async (text?: string) =>
    (await api.contacts.pick(text)).map((contact) => contact.first_name).join();
  expect(
    await Promise.all([pickNames(), pickNames("ann"), pickNames("ann zoe"), pickNames("x")]),
  ).toEqual(["Anna,Joanna,Mia,Zoé", "Anna,Mia,Zoé,Joanna", "Zoé", ""]);
  expect(await api.contacts.pick("bell")).toMatchObject([{ company_name: "Élan Roofs" }]);
  expect(await api.companies.pick("roofs elan")).toEqual([
    { id: company.id, name: "Élan Roofs", city: "Leeds" },
  ]);
});
