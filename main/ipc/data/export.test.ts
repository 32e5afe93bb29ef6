import { expect, test } from "vitest";
import { guessImportTarget } from "../../../domain/import/targets.ts";
import { insert } from "../../../service/core/store/account.ts";
import { findOrCreateTag, linkTag } from "../../../service/tags/tags.ts";
import { dataDesktop } from "../../io/testing.ts";

const day = new Date().toISOString().slice(0, 10);

test("the export of contacts has the expected text, and importing it again changes nothing", async () => {
  const { api, client, saved } = await dataDesktop();
  expect(await api.export.csv("contacts")).toBe("");
  expect(saved.size).toBe(0);

  const add = async (path: string, fields: object) =>
    (await client.call<Record<string, { id: string }>>("POST", path, fields)).body;
  const { company } = await add("/companies", { name: 'Roof, "Inc"' });
  await add("/custom-fields", { entity_type: "contact", name: "Shoe size", type: "text" });
  const { contact } = await add("/contacts", {
    first_name: "ada",
    phone: "415 555 0100",
    phone_secondary: "+1 (415) 555-0177",
    notes: "=1+1",
    company_id: company?.id,
    custom_fields: { shoe_size: "- large" },
  });
  const id = contact?.id ?? "";
  await add(`/contacts/${id}/addresses`, { street: "1 Old St", country: "" });
  await add(`/contacts/${id}/addresses`, { street: "2 New St", is_primary: 1, country: "UK" });
  const { contact: other } = await add("/contacts", { first_name: "Ben", status_id: null });
  client.account.write((tx) => {
    insert(tx, "comm_optout_contacts", { phone_number: "+14155550177" });
    insert(tx, "campaign_unsubscribes", { contact_id: id, channel: "email" });
    for (const name of ["b", "A", 'Big, "old"'])
      linkTag(tx, "contacts", [id], findOrCreateTag(tx, name).id, "applied");
  });

  const name = `halvery_contacts_${day}.csv`;
  expect(await api.export.csv("contacts")).toBe(`/home/${name}`);
  const time = client.account.now().toISOString();
  const file = saved.get(name) ?? "";
  expect(file.split("\r\n")).toEqual([
    "\ufeffid,first_name,last_name,email,phone,phone_secondary,position,city,source,notes,created_at,company,street,province,postal_code,country,opted_out,status,tags,cf:shoe_size",
    `${id},ada,,,'+14155550100,'+14155550177,,,,'=1+1,${time},"Roof, ""Inc""",2 New St,,,UK,sms; email,Lead,"A; b; ""Big, """"old""""""",'- large`,
    `${other?.id},Ben,,,,,,,,,${time},,,,,,,,,`,
  ]);

  await api.export.csv("contacts", [other?.id ?? ""]);
  expect(saved.get(`halvery_contacts_selection_${day}.csv`)?.split("\r\n")).toHaveLength(2);

  const mapping = {
    "1": "First name",
    "4": "Phone",
    "9": "Notes",
    "18": "Tag",
    "19": "cf:shoe_size",
  };
  await api.import.fileBuffer(Buffer.from(file), name, mapping);
  expect(
    client.account.all("SELECT name FROM tags WHERE name NOT LIKE 'imported%' ORDER BY name"),
  ).toEqual([{ name: "A" }, { name: 'Big, "old"' }, { name: "b" }]);
  expect(client.account.get("SELECT phone, notes FROM contacts WHERE id = ?", id)).toEqual({
    phone: "+14155550100",
    notes: "=1+1",
  });
  expect(client.account.all("SELECT value FROM custom_field_values")).toEqual([
    { value: "- large" },
  ]);
});

test("companies, deals and tasks are exported with their own columns", async () => {
  const { api, client, saved } = await dataDesktop();
  await client.call("POST", "/companies", { name: "Acme" });
  await client.call("PATCH", "/me", { timezone: "Europe/Berlin" });
  for (const [name, type] of Object.entries({ Share: "number", Version: "text" })) {
    await client.call("POST", "/custom-fields", { entity_type: "deal", name, type });
  }
  const custom_fields = { share: "12.125", version: "12.125" };
  await client.call("POST", "/deals", { title: "Roof", value_cents: 123450, custom_fields });
  // Midnight in Berlin, so this is a day without a time.
  const due_at = "2027-03-07T23:00:00.000Z";
  await client.call("POST", "/tasks", { title: "Call", notes: "Soon", due_at });
  const lines = async (kind: "companies" | "deals" | "tasks") => {
    await api.export.csv(kind);
    const [header = "", row = ""] = saved.get(`halvery_${kind}_${day}.csv`)?.split("\r\n") ?? [];
    return [header.slice(1), row.split(",").slice(1).join()];
  };
  const time = client.account.now().toISOString();
  expect(await lines("companies")).toEqual([
    "id,name,industry,website,city,state,country,notes,created_at,street,address_city,province,postal_code,address_country",
    `Acme,,,,,,,${time},,,,,`,
  ]);
  expect(await lines("deals")).toEqual([
    "id,title,close_date,notes,created_at,stage,contact,contact_email,company,value,tags,cf:share,cf:version",
    // In Germany, an import would take 12.125 for twelve thousand.
    `Roof,,,${time},New,,,,1234.50,,12.1250,12.125`,
  ]);
  expect(await lines("tasks")).toEqual([
    "id,title,notes,due_at,is_done,is_priority,recurrence,created_at,completed_at",
    `Call,Soon,2027-03-08,0,0,,${time},`,
  ]);
  await expect(api.export.csv("settings" as "tasks")).rejects.toThrow("Unknown entity: settings");
});

test("the export of one record contains its notes, tasks and so on", async () => {
  const { api, client, saved } = await dataDesktop();
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "José María",
  });
  const { id } = body.contact;
  await client.call("POST", "/notes", { contact_id: id, body: "Hello" });
  expect(await api.export.record("contact", id)).toBe(`/home/contact-jos-mar-a-${day}.json`);
  expect(JSON.parse(saved.get(`contact-jos-mar-a-${day}.json`) ?? "")).toMatchObject({
    contact: { id },
    tags: [],
    notes: [{ body: "Hello" }],
    tasks: [],
    sms_messages: [],
    activity: expect.arrayContaining([expect.objectContaining({ action: "created" })]),
  });
  await expect(api.export.record("deal", id)).rejects.toThrow("Deal not found");
});

test("the import recognises all columns of its template", async () => {
  const { api, saved } = await dataDesktop();
  await api.import.downloadTemplate();
  const template = saved.get("halvery_template.csv") ?? "";
  const { headers, rows } = await api.import.previewBuffer(Buffer.from(template), "t.csv");
  expect(headers.map((header) => guessImportTarget(header))).toEqual(headers);
  expect(rows.map((row) => row.length)).toEqual([14, 14]);
});
