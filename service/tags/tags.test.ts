import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import type { CustomFieldReply, TagReply } from "../../domain/api/tags.ts";
import { contactKind, createContact } from "../contacts/contacts.ts";
import { deleteRecords, restoreRecords } from "../core/records/lifecycle.ts";
import { withUndo } from "../core/records/undo.ts";
import type { Tx } from "../core/store/account.ts";
import { type Client, testService } from "../testing.ts";
import { customFieldValuesOf, setCustomFieldValues } from "./custom-values.ts";

async function contact(client: Client): Promise<string> {
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ana",
  });
  return body.contact.id;
}

test("tag names ignore case, a record has a tag only once, and loses it when the tag is deleted", async () => {
  const client = await testService().signUp();
  const id = await contact(client);
  const first = await client.call<TagReply>("POST", "/tags", { name: "Émile" });
  const again = await client.call<TagReply>("POST", "/tags", { name: " e\u0301mile " });
  const { tag } = first.body;
  expect(again.body.tag.id).toBe(tag.id);

  const other = await client.call<TagReply>("POST", "/tags", { name: "Other" });
  const renamed = await client.call("PATCH", `/tags/${other.body.tag.id}`, { name: "ÉMILE" });
  expect(renamed).toMatchObject({ status: 409, body: { error: "CONFLICT" } });

  const add = () => client.call("PATCH", `/contacts/${id}/tags`, { add: [tag.id] });
  await add();
  await add();
  // Changes of many contacts publish no events, so they start no workflows.
  const contact_ids = [id, "nobody", await contact(client)];
  await client.call("POST", `/tags/${tag.id}/bulk-add`, { contact_ids });
  expect(client.account.all("SELECT contact_id FROM contact_tags")).toHaveLength(2);
  const applied = client.account.all("SELECT name FROM events WHERE name = 'tag.applied'");
  expect(applied).toHaveLength(1);
  const named =
    "SELECT name FROM tags WHERE id IN (SELECT tag_id FROM contact_tags WHERE contact_id = ?)";
  expect(client.account.all(named, id)).toEqual([{ name: "Émile" }]);

  // After the undo, the same contacts have the tag as before.
  const had = client.account.all(named, id);
  const batch_id = "0190d5a0-0000-7000-8000-000000000001";
  const taken = { contact_ids: [...contact_ids, await contact(client)], batch_id };
  await client.call("POST", `/tags/${tag.id}/bulk-remove`, taken);
  const living = "SELECT contact_id FROM contact_tags WHERE deleted_at IS NULL";
  expect(client.account.all(living)).toEqual([]);
  await client.call("POST", `/batches/${batch_id}/undo`);
  expect(client.account.all(living)).toHaveLength(2);
  expect(client.account.all(named, id)).toEqual(had);

  const gone = await client.call("PATCH", "/deals/gone/tags", { add: [tag.id] });
  expect(gone).toMatchObject({ status: 404, body: { message: "This deal is no longer there." } });

  await client.call("DELETE", `/contacts/${id}`);
  await client.call("DELETE", `/tags/${tag.id}`);
  await client.call("POST", "/contacts/restore", { ids: [id] });
  expect(client.account.all("SELECT id FROM contact_tags WHERE deleted_at IS NULL")).toEqual([]);
});

test("a contact that is restored while its tag is being deleted loses the tag too, and an undo gives it back to all", async () => {
  const client = await testService().signUp();
  const { account } = client;
  const { tag } = (await client.call<TagReply>("POST", "/tags", { name: "VIP" })).body;
  const [ana = "", ...others] = account.write((tx) =>
    Array.from({ length: 50 }, () => createContact(tx, {}).id),
  );
  const contact_ids = [ana, ...others];
  await client.call("POST", `/tags/${tag.id}/bulk-add`, { contact_ids });
  account.write((tx) => deleteRecords(tx, contactKind, [ana]));
  const tagged = () => account.all("SELECT id FROM contact_tags WHERE deleted_at IS NULL").length;

  const deleting = client.call("DELETE", `/tags/${tag.id}`);
  while (tagged() === others.length) await setImmediate();
  account.write((tx) => restoreRecords(tx, contactKind, [ana]));
  await deleting;
  expect(tagged()).toBe(0);
  await client.call("POST", "/undo", { kind: "tags", ids: [tag.id] });
  expect(tagged()).toBe(50);
});

test("a deleted contact has its deleted tag again once both are restored, in any order", async () => {
  const client = await testService().signUp();
  const { call, account } = client;
  const { tag } = (await call<TagReply>("POST", "/tags", { name: "No newsletter" })).body;
  const [ada, bo] = [await contact(client), await contact(client)];
  await call("POST", `/tags/${tag.id}/bulk-add`, { contact_ids: [ada, bo] });
  const tagged = () =>
    account
      .all<{ id: string }>("SELECT contact_id AS id FROM contact_tags WHERE deleted_at IS NULL")
      .map(({ id }) => id);
  const undo = () => call("POST", "/undo", { kind: "tags", ids: [tag.id] });
  const restore = (id: string) => call("POST", "/contacts/restore", { ids: [id] });
  for (const id of [ada, bo]) await call("DELETE", `/contacts/${id}`);
  await call("DELETE", `/tags/${tag.id}`);
  await restore(ada);
  expect(tagged()).toEqual([]);
  await undo();
  expect(tagged()).toEqual([ada]);
  await restore(bo);
  expect(tagged().sort()).toEqual([ada, bo].sort());

  await call("DELETE", `/tags/${tag.id}`);
  await call("DELETE", `/contacts/${bo}`);
  await undo();
  expect(tagged()).toEqual([ada]);
  await restore(bo);
  expect(tagged().sort()).toEqual([ada, bo].sort());
});

test("undoing a bulk edit gives a renamed choice its present name", async () => {
  const client = await testService().signUp();
  const id = await contact(client);
  const field = { entity_type: "contact", name: "Mail", type: "select", options: ["Yes", "No"] };
  const { custom_field } = (await client.call<CustomFieldReply>("POST", "/custom-fields", field))
    .body;
  const set = (tx: Tx, mail: string) => setCustomFieldValues(tx, "contact", id, { mail });
  client.account.write((tx) => set(tx, "No"));
  const batch = { id: "0190d5a0-0000-7000-8000-000000000002", name: "Edit" };
  client.account.write((tx) => withUndo(tx, batch, (noted) => set(noted, "Yes")));
  await client.call("PATCH", `/custom-fields/${custom_field.id}`, { options: ["Yes", "Never"] });
  await client.call("POST", `/batches/${batch.id}/undo`);
  expect(customFieldValuesOf(client.account, id)).toMatchObject([{ value: "Never" }]);
});

test.each([
  ["/tags", "tag", "tags"],
  ["/contact-statuses", "status", "status_name"],
  ["/deal-stages", "stage", "stage_name"],
])("saved views follow what is renamed at %s", async (path, reply, fieldKey) => {
  const client = await testService().signUp();
  const { body } = await client.call<Record<string, { id: string }>>("POST", path, { name: "VIP" });
  const filterOf = (name: string) => ({
    query: "VIP",
    ...(fieldKey === "tags" && { tagName: name }),
    conditions: [
      { fieldKey, value: [name, "Other"] },
      { fieldKey, value: name },
      { fieldKey: "city", value: "VIP" },
    ],
  });
  await client.call("POST", "/saved-views", {
    entity_type: "contact",
    name: "VIP people",
    filter_json: JSON.stringify(filterOf("VIP")),
  });
  await client.call("PATCH", `${path}/${body[reply]?.id}`, { name: "Regulars" });
  const view = client.account.get("SELECT filter_json FROM saved_views WHERE name = 'VIP people'");
  expect(view).toEqual({ filter_json: JSON.stringify(filterOf("Regulars")) });
});

test("values must fit their field; a deleted field hides its values, and its key is never used again", async () => {
  const client = await testService().signUp();
  const id = await contact(client);
  const add = async (name: string, type: string, options?: string[]) =>
    (
      await client.call<CustomFieldReply>("POST", "/custom-fields", {
        entity_type: "contact",
        name,
        type,
        options,
      })
    ).body.custom_field;
  const born = await add("Née le", "date");
  const size = await add("Size", "select", ["S", "M"]);
  await add("Age", "number");
  expect(born.field_key).toBe("nee_le");

  const write = (values: Record<string, string | null>) =>
    client.account.write((tx) => setCustomFieldValues(tx, "contact", id, values));
  write({ nee_le: "2024-02-29", size: "M", age: "41.5" });
  for (const [key, value] of [
    ["nee_le", "2025-02-29"],
    ["size", "XL"],
    ["age", "old"],
    ["constructor", "x"],
  ] as const) {
    expect(() => write({ [key]: value })).toThrow();
  }

  expect(write({ nee_le: "2/29/2024", size: "m", age: "41,5" })).toBe(false);

  // A record keeps a choice that is no longer offered.
  await client.call("PATCH", `/custom-fields/${size.id}`, { options: ["S"] });
  expect(write({ size: "M" })).toBe(false);

  await client.call("DELETE", `/custom-fields/${born.id}`);
  const values = () => customFieldValuesOf(client.account, id).map(({ value }) => value);
  expect(values()).toEqual(["M", "41.5"]);
  expect((await add("Nee le", "date")).field_key).toBe("nee_le_2");
  expect(
    (await client.call("POST", "/undo", { kind: "custom_fields", ids: [born.id] })).status,
  ).toBe(200);
  expect(values()).toEqual(["2024-02-29", "M", "41.5"]);
});
