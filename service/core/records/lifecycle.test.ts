import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import type { DealReply } from "../../../domain/api/deals.ts";
import type { NoteReply } from "../../../domain/api/tasks.ts";
import { DAY_MS } from "../../../domain/durations.ts";
import { contactKind, createContact } from "../../contacts/contacts.ts";
import { type Client, testService } from "../../testing.ts";
import { deletionStamp, insert } from "../store/account.ts";
import { cascadingLinks, type Tables } from "../store/tables.ts";
import { deleteMany, deleteRecords, idsDeletedAt, restoreRecords } from "./lifecycle.ts";
import { purge } from "./purge.ts";

/** Finds all tables whose rows are deleted with those of a table, directly or through other tables. */
function allPartsOf(tables: Tables, owner: string): Set<string> {
  const found = new Set([owner]);
  // The loop also visits the tables that are added during it.
  for (const table of found)
    for (const part of cascadingLinks(tables, table)) found.add(part.table);
  found.delete(owner);
  return found;
}

/** Returns all contacts and deals, and all rows that belong to contacts. */
function everything({ account }: Client): unknown {
  return ["contacts", "deals", ...allPartsOf(account.tables, "contacts")].map((table) =>
    account.all(`SELECT * FROM ${table} ORDER BY id`),
  );
}

async function contactWithAll(client: Client): Promise<string> {
  const { body: tag } = await client.call<{ tag: { id: string } }>("POST", "/tags", { name: "A" });
  await client.call("POST", "/custom-fields", {
    name: "Size",
    entity_type: "contact",
    type: "text",
  });
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ana",
    custom_fields: { size: "10" },
  });
  const { id } = body.contact;
  await client.call("PATCH", `/contacts/${id}/tags`, { add: [tag.tag.id] });
  await client.call("POST", `/contacts/${id}/addresses`, { city: "Porto" });
  await client.call("PUT", `/contacts/${id}/consent`, { channel: "sms", given_at: "2027-02-01" });
  await client.call("POST", "/notes", { contact_id: id, body: "Tall" });
  const daily = { recurrence: "daily", due_at: "2027-03-02T09:00:00Z" };
  await client.call("POST", "/tasks", { contact_id: id, title: "Call", ...daily });
  await client.call("POST", "/deals", { contact_id: id, title: "Roof" });
  await client.call("POST", "/billing-profiles", { contact_id: id });
  const picture = Buffer.from("\xff\xd8\xff", "latin1").toString("base64");
  await client.call("PUT", `/contact-photos/${id}`, { photo_b64: picture });
  const file = { entity_type: "contact", entity_id: id, name: "Shop.jpg", data_b64: picture };
  await client.call("POST", "/record-files", file);
  client.account.write((tx) => {
    const text = { thread_key: `c:${id}`, contact_id: id, direction: "inbound" };
    const message_id = insert(tx, "sms_messages", text);
    insert(tx, "sms_media", { message_id, content_type: "image/jpeg" });
    const task = tx.get<{ id: string }>("SELECT id FROM tasks");
    const guest = { name: "Ana", timezone: "UTC", reminder_hours: "[]", told: "cancelled" };
    const booking_id = insert(tx, "bookings", { task_id: task?.id ?? "", ...guest });
    insert(tx, "booking_messages", { booking_id, topic: "news", start_at: "" });
    insert(tx, "scheduled_calls", { contact_id: id, scheduled_at: "" });
    insert(tx, "removed_addresses", { contact_id: id, email: "ana@old.test" });
  });
  return id;
}

test("an undo restores all rows of a deletion, but none that were deleted before", async () => {
  const client = await testService().signUp();
  const id = await contactWithAll(client);
  client.account.write((tx) => {
    for (const table of allPartsOf(client.account.tables, "contacts")) {
      const [row] = tx.all<Record<string, string>>(`SELECT * FROM ${table} LIMIT 1`);
      const removed = { ...row, id: `removed ${table}`, deleted_at: deletionStamp(tx) };
      insert(tx, table, table === "booking_messages" ? { ...removed, topic: "24" } : removed);
    }
  });
  const before = everything(client);

  const first = await client.call("DELETE", "/contacts", { ids: ["unknown", id] });
  expect(first.body).toMatchObject({ deleted: 1, ids: [id] });
  for (const table of allPartsOf(client.account.tables, "contacts")) {
    expect(client.account.all(`SELECT id FROM ${table} WHERE deleted_at IS NULL`)).toEqual([]);
  }
  const repeated = await client.call("DELETE", "/contacts", { ids: ["unknown", id] });
  expect(repeated.body).toEqual(first.body);

  const { deleted_at } = first.body;
  expect((await client.call("POST", "/contacts/restore", { deleted_at })).body).toEqual({
    restored: 1,
  });
  expect(everything(client)).toEqual(before);
});

test("1001 contacts deleted in two requests at the same moment are restored one deletion at a time", async () => {
  const client = await testService().signUp();
  const ids = client.account.write((tx) =>
    Array.from({ length: 1001 }, (_, i) => createContact(tx, { first_name: `${i}` }).id),
  );
  const first = await client.call("DELETE", "/contacts", { ids: ids.slice(0, 1000) });
  const second = await client.call("DELETE", "/contacts", { ids: ids.slice(1000) });
  expect(first.body.deleted).toBe(1000);
  // Another window deletes some of them too. Its undo must not restore the others.
  const some = await client.call("DELETE", "/contacts", { ids: ids.slice(0, 2) });
  expect(some.body).toEqual({ deleted: 2, ids: ids.slice(0, 2) });

  const restore = (deleted_at: unknown) => client.call("POST", "/contacts/restore", { deleted_at });
  expect((await restore(second.body.deleted_at)).body).toEqual({ restored: 1 });
  expect((await restore(first.body.deleted_at)).body).toEqual({ restored: 1000 });
  expect((await restore(first.body.deleted_at)).body).toEqual({ restored: 0 });
});

test("deleted records are listed, the newest first, with their total number", async () => {
  const client = await testService().signUp();
  const add = async (fields: object) =>
    (await client.call<{ contact: { id: string } }>("POST", "/contacts", fields)).body.contact.id;
  const named = await add({ first_name: "Ana", last_name: "Ruiz", email: "ana@example.test" });
  const nameless = await add({ phone: "416 555 0123" });
  await client.call("DELETE", `/contacts/${named}`);
  await client.call("DELETE", `/contacts/${nameless}`);

  const { body } = await client.call("GET", "/contacts/deleted?limit=1");
  expect(body).toMatchObject({ items: [{ id: nameless, name: "+14165550123" }], total: 2 });
  const rest = await client.call("GET", "/contacts/deleted?offset=1");
  expect(rest.body).toMatchObject({ items: [{ name: "Ana Ruiz", detail: "ana@example.test" }] });

  const names = ["Zoé", "Élodie", "contact"];
  const ids = await Promise.all(names.map((first_name) => add({ first_name })));
  await client.call("DELETE", "/contacts", { ids });
  const together = await client.call("GET", "/contacts/deleted?limit=3");
  expect(together.body).toMatchObject({ items: names.toReversed().map((name) => ({ name })) });
});

test("records that somebody else deletes during a large deletion stay a separate deletion", async () => {
  const { account } = await testService().signUp();
  const ids = account.write((tx) => Array.from({ length: 50 }, () => createContact(tx, {}).id));
  const gone = () => account.all("SELECT id FROM contacts WHERE deleted_at IS NOT NULL").length;
  const deleting = deleteMany(account, contactKind, ids);
  while (gone() === 0) await setImmediate();
  const others = account.write((tx) =>
    deleteRecords(tx, contactKind, ids.slice(gone(), gone() + 30)),
  );
  const own = await deleting;
  expect(own.deleted + others.deleted).toBe(50);
  for (const { ids, deleted_at = "" } of [own, others]) {
    expect(idsDeletedAt(account, contactKind, deleted_at).toSorted()).toEqual(ids.toSorted());
  }
});

test("after 30 days a deleted contact is removed for good, and its deals stay without it", async () => {
  const server = testService();
  const client = await server.signUp();
  const id = await contactWithAll(client);
  const { account } = client;
  const deal = account.get<{ id: string }>("SELECT id FROM deals");
  const note = { deal_id: deal?.id, body: "Removed by itself" };
  const { body } = await client.call<NoteReply>("POST", "/notes", note);
  await client.call("DELETE", `/notes/${body.note.id}`);
  const answers = { form_id: "f", contact_id: id, data: '{"born":"1990-04-03"}' };
  account.write((tx) => {
    insert(tx, "form_submissions", answers);
    const got = { campaign_id: "c", contact_id: id, address: "ana@x.test", status: "sent" };
    insert(tx, "campaign_recipients", got);
  });
  await client.call("DELETE", `/contacts/${id}`);
  await server.passDays(30);
  expect(account.all("SELECT id FROM form_submissions")).toHaveLength(1);
  const later = await client.call<{ contact: { id: string } }>("POST", "/contacts", {});
  await client.call("DELETE", `/contacts/${later.body.contact.id}`);
  expect(account.all("SELECT id FROM contacts")).toHaveLength(2);

  await server.passDays(1);
  expect(account.all("SELECT id FROM contacts")).toEqual([{ id: later.body.contact.id }]);
  expect(account.get("SELECT contact_id FROM deals")).toEqual({ contact_id: null });
  expect(account.get("SELECT contact_id, address FROM campaign_recipients")).toEqual({
    contact_id: null,
    address: null,
  });
  for (const table of [...allPartsOf(account.tables, "contacts"), "form_submissions"]) {
    expect(account.all(`SELECT id FROM ${table}`)).toEqual([]);
  }
  const told = "SELECT action FROM activity WHERE metadata LIKE ? AND entity_type <> 'deal'";
  expect(account.all(told, `%${id}%`)).toEqual([]);
});

test("a clock that is 40 days ahead for a moment purges nothing, and the next purge comes in time", async () => {
  const server = testService();
  const { account } = await server.signUp();
  const contacts = () => account.all("SELECT id FROM contacts").length;
  account.write((tx) => {
    const { id } = createContact(tx, { first_name: "Ana" });
    deleteRecords(tx, contactKind, [id]);
  });
  for (const days of [40, -40, 40, -40]) {
    server.setTime(days * DAY_MS);
    await server.service.tick();
  }
  expect(contacts()).toBe(1);
  await server.passDays(31);
  expect(contacts()).toBe(0);
});

test.each([
  ["once a week, after six of them", 7, 6],
  ["once in six weeks, soon after the second time", 42, 2],
])("deleted records are removed for good if the program is opened %s", async (_, apart, times) => {
  const server = testService();
  const { account } = await server.signUp();
  account.write((tx) => deleteRecords(tx, contactKind, [createContact(tx, {}).id]));
  const contacts = () => account.all("SELECT id FROM contacts").length;
  for (let time = 0; time < times; time++) {
    expect(contacts()).toBe(1);
    server.setTime(apart * DAY_MS);
    await server.service.tick();
  }
  if (apart > 30) await server.passDays(5);
  expect(contacts()).toBe(0);
});

test("a clock that is 40 days ahead for some days purges nothing", async () => {
  const server = testService();
  const { account } = await server.signUp();
  account.write((tx) => deleteRecords(tx, contactKind, [createContact(tx, {}).id]));
  await server.passDays(3);
  server.setTime(40 * DAY_MS);
  await server.passDays(4);
  server.setTime(-40 * DAY_MS);
  await server.passDays(20);
  expect(account.all("SELECT id FROM contacts")).toHaveLength(1);
  await server.passDays(10);
  expect(account.all("SELECT id FROM contacts")).toEqual([]);
});

test("a contact that is being removed can't be restored, and no other one loses lines of its log", async () => {
  const { account } = await testService().signUp();
  const [ana, bo] = account.write((tx) =>
    ["Ana", "Bo"].map((first_name) => createContact(tx, { first_name }).id),
  ) as [string, string];
  const tell = (entity_id: string) =>
    account.write((tx) => {
      tx.run("DELETE FROM activity");
      const line = { entity_type: "contact", action: "updated", occurred_at: "2026" };
      for (let n = 0; n < 2_000; n++) insert(tx, "activity", { ...line, entity_id });
    });
  const lines = () => account.get<{ n: number }>("SELECT count(*) AS n FROM activity")?.n ?? 0;

  account.write((tx) => deleteRecords(tx, contactKind, [ana]));
  tell(ana);
  const purging = purge(account, "9999");
  while (lines() === 2_000) await setImmediate();
  expect(account.write((tx) => restoreRecords(tx, contactKind, [ana]))).toEqual([]);
  // The new lines get the `rowid`s of the old ones, as after a restore.
  tell(bo);
  await purging;
  expect(lines()).toBe(2_000);
  expect(account.all("SELECT id FROM contacts")).toEqual([{ id: bo }]);
  account.write((tx) => deleteRecords(tx, contactKind, [bo]));
  expect(account.write((tx) => restoreRecords(tx, contactKind, [bo]))).toEqual([bo]);
});

test("rows that were restored with their deal stay when their contact is removed for good", async () => {
  const server = testService();
  const client = await server.signUp();
  const contact = client.account.write((tx) => createContact(tx, { first_name: "Ana" }).id);
  const { body } = await client.call<DealReply>("POST", "/deals", {
    title: "Roof",
    contact_id: contact,
  });
  const both = { contact_id: contact, deal_id: body.deal.id };
  await client.call("POST", "/notes", { ...both, body: "Slate" });
  await client.call("POST", "/tasks", { ...both, title: "Measure" });

  await client.call("DELETE", `/deals/${body.deal.id}`);
  await client.call("DELETE", `/contacts/${contact}`);
  await client.call("POST", "/deals/restore", { ids: [body.deal.id] });
  await server.passDays(31);
  for (const table of ["deals", "notes", "tasks"]) {
    const left = client.account.all(`SELECT contact_id, deleted_at FROM ${table}`);
    expect(left, table).toEqual([{ contact_id: null, deleted_at: null }]);
  }
});

test("deleted tags are removed after 30 days too", async () => {
  const halvery = testService();
  const { account, call } = await halvery.signUp();
  const { body } = await call<{ tag: { id: string } }>("POST", "/tags", { name: "VIP" });
  await call("DELETE", `/tags/${body.tag.id}`);
  const tags = () => account.all("SELECT id FROM tags").length;
  await halvery.passDays(29);
  expect(tags()).toBe(1);
  await halvery.passDays(3);
  expect(tags()).toBe(0);
});
