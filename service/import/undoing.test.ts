import { expect, test } from "vitest";
import type { SuppressionsReply } from "../../domain/api/email.ts";
import type { BatchesReply, UndoneReply } from "../../domain/api/import.ts";
import type { ConsequencesReply, DeletionReply } from "../../domain/api/records.ts";
import type { OptOutsReply } from "../../domain/api/texts.ts";
import { createContact } from "../contacts/contacts.ts";
import { insert } from "../core/store/account.ts";
import { suppress } from "../email/suppressions.ts";
import { unsubscribe } from "../sending/do-not-contact.ts";
import { testService } from "../testing.ts";
import { applyKeyword } from "../texts/opt-outs.ts";

const batch_id = "0190d5a0-0000-7000-8000-000000000001";

test("undoing an import keeps later edits and earlier messages", async () => {
  const { call, account } = await testService().signUp();
  const make = (fields: object) => account.write((tx) => createContact(tx, fields).id);
  await call("POST", "/custom-fields", { entity_type: "contact", name: "Size", type: "text" });
  const ada = make({
    first_name: "Ada",
    email: "ada@x.test",
    city: "Leeds",
    custom_fields: { size: "L" },
  });
  const ben = make({ first_name: "Ben", email: "ben@x.test" });
  const row = (fields: object) => ({
    first_name: "Wrong",
    custom_fields: { size: "S" },
    company: "Oak",
    ...fields,
  });
  const rows = [
    row({ email: "ada@x.test", city: "Bath", address: { street: "1 Main St", city: "Bath" } }),
    row({ email: "ben@x.test", city: "Bath" }),
    ...Array.from({ length: 600 }, (_, at) => row({ email: `new${at}@x.test` })),
    row({ first_name: "Cleo", phone: "+1 416 555 0101" }),
  ];
  const before = () =>
    account.all(
      "SELECT first_name, city, company_id, searchable_details AS found FROM contacts WHERE id IN (?, ?) ORDER BY first_name",
      ada,
      ben,
    );
  const former = before();
  const text = {
    direction: "inbound",
    from_number: "+14165550101",
    thread_key: "p:+14165550101",
    body: "Hi",
  };
  account.write((tx) => insert(tx, "sms_messages", { ...text, created_at: "2027-02-01" }));
  const body = {
    rows,
    custom_name: "Spring",
    extra_tags: ["Fair"],
    batch_id,
    batch: { last: true },
  };
  expect((await call("POST", "/import/contacts", body)).body).toMatchObject({
    created: 601,
    updated: 2,
  });
  // Texts from unknown numbers are linked to the contact with the number.
  account.write((tx) =>
    tx.run(
      "UPDATE sms_messages SET contact_id = c.id, thread_key = 'c:' || c.id FROM contacts c WHERE c.first_name = 'Cleo'",
    ),
  );
  await call("PATCH", `/contacts/${ben}`, { city: "York" });

  const { batches } = (await call<BatchesReply>("GET", "/batches")).body;
  expect(batches).toMatchObject([{ id: batch_id, name: "imported · Spring" }]);
  let rounds = 0;
  for (let more = true; more; rounds++) {
    more = (await call<UndoneReply>("POST", `/batches/${batch_id}/undo`)).body.more;
  }
  expect(rounds).toBeGreaterThan(1);
  expect(before()).toEqual([former[0], { ...(former[1] as object), city: "York", found: "york" }]);
  const activeRows = (table: string) =>
    account.all(`SELECT * FROM ${table} WHERE deleted_at IS NULL`);
  expect(activeRows("contacts")).toHaveLength(2);
  expect(activeRows("custom_field_values")).toMatchObject([{ value: "L" }]);
  for (const table of ["companies", "tags", "contact_tags", "contact_addresses"]) {
    expect(activeRows(table), table).toEqual([]);
  }
  expect(activeRows("sms_messages")).toMatchObject([
    { contact_id: null, thread_key: text.thread_key },
  ]);
  expect((await call<BatchesReply>("GET", "/batches")).body.batches).toEqual([]);
  expect((await call<UndoneReply>("POST", `/batches/${batch_id}/undo`)).body.more).toBe(false);
});

test("undoing an import keeps a contact that was there before, also if it was merged into an imported one", async () => {
  const { call, account } = await testService().signUp();
  const [old, fresh] = ["Jean", "J."];
  const jean = account.write((tx) => createContact(tx, { first_name: old }).id);
  const address = { city: "Bath" };
  const rows = [fresh, "K."].map((name) => ({
    first_name: name,
    email: `${name}@x.test`,
    address,
  }));
  const body = { rows, custom_name: "Spring", batch_id, batch: { last: true } };
  await call("POST", "/import/contacts", body);
  const idOf = (name: string) =>
    account.get<{ id: string }>("SELECT id FROM contacts WHERE first_name = ?", name)?.id;
  await call("POST", "/contacts/merge", { keep_id: idOf(fresh), merge_ids: [jean] });
  await call("POST", `/contacts/${idOf(fresh)}/addresses`, { city: "York" });

  for (let more = true; more; ) {
    more = (await call<UndoneReply>("POST", `/batches/${batch_id}/undo`)).body.more;
  }
  const living = (columns: string, table: string) =>
    account.all(`SELECT ${columns} FROM ${table} WHERE deleted_at IS NULL`);
  expect(living("first_name", "contacts")).toEqual([{ first_name: fresh }]);
  expect(living("city, is_primary", "contact_addresses")).toEqual([
    { city: "York", is_primary: 1 },
  ]);
});

test("imported contacts are complete when they are restored after an undo", async () => {
  const { call, account } = await testService().signUp();
  await call("POST", "/custom-fields", { entity_type: "contact", name: "Size", type: "text" });
  await call("POST", "/tags", { name: "Fair" });
  const address = { street: "1 Main St", city: "Bath" };
  const fields = { tags: ["Fair"], custom_fields: { size: "L" }, address };
  // More rows than are undone at once.
  const rows = Array.from({ length: 300 }, (_, at) => ({ ...fields, first_name: `Ada ${at}` }));
  const body = { rows, custom_name: "Spring", batch_id, batch: { last: true } };
  await call("POST", "/import/contacts", body);
  for (let more = true; more; ) {
    more = (await call<UndoneReply>("POST", `/batches/${batch_id}/undo`)).body.more;
  }
  const deleted = account.all<{ id: string; deleted_at: string }>("SELECT * FROM contacts");
  await call("POST", "/contacts/restore", { deleted_at: deleted[0]?.deleted_at });
  for (const { id } of [deleted[0], deleted[299]] as typeof deleted) {
    const { contact } = (await call<{ contact: object }>("GET", `/contacts/${id}`)).body;
    expect(contact).toMatchObject({
      tags: [{ name: "Fair" }],
      custom_field_values: '{"size":"L"}',
      addresses_json: expect.stringContaining("1 Main St"),
    });
  }
  const found = "SELECT id FROM contacts WHERE searchable_details LIKE '%main st%'";
  expect(account.all(found)).toHaveLength(300);
});

test("contacts that were deleted before an import is undone can be restored by themselves", async () => {
  const { call, account } = await testService().signUp();
  const rows = Array.from({ length: 400 }, (_, at) => ({ first_name: `${at}` }));
  const body = { rows, custom_name: "Spring", batch_id, batch: { last: true } };
  await call("POST", "/import/contacts", body);
  const last = account.all<{ id: string }>("SELECT id FROM contacts ORDER BY rowid DESC LIMIT 250");
  const ids = last.map(({ id }) => id);
  const { deleted_at } = (await call<DeletionReply>("DELETE", "/contacts", { ids })).body;
  for (let more = true; more; ) {
    more = (await call<UndoneReply>("POST", `/batches/${batch_id}/undo`)).body.more;
  }
  const back = await call("POST", "/contacts/restore", { deleted_at });
  expect(back.body).toEqual({ restored: 250 });
});

test("a contact has a tag once if it was removed from many, added to this one again, and the removal is undone", async () => {
  const { call, account } = await testService().signUp();
  const id = account.write((tx) => createContact(tx, { first_name: "Ada" }).id);
  const { tag } = (await call<{ tag: { id: string } }>("POST", "/tags", { name: "VIP" })).body;
  const add = () => call("PATCH", `/contacts/${id}/tags`, { add: [tag.id] });
  await add();
  await call("POST", `/tags/${tag.id}/bulk-remove`, { contact_ids: [id], batch_id });
  await add();
  await call("POST", `/batches/${batch_id}/undo`);
  const { contact } = (await call<{ contact: object }>("GET", `/contacts/${id}`)).body;
  expect(contact).toMatchObject({ tags: [{ name: "VIP" }] });
});

test("imported companies are deleted with their addresses and tags, unless they are used", async () => {
  const { call, account } = await testService().signUp();
  const rows = ["Acme", "Bolt", "Cork"].map((name) => ({ name, street: "1 Main St", tags: ["x"] }));
  await call("POST", "/import/companies", { rows: [...rows, { name: "Dot" }], batch_id });
  const bolt = account.get<{ id: string }>("SELECT id FROM companies WHERE name = 'Bolt'");
  await call("POST", "/contacts", { first_name: "Ada", company_id: bolt?.id });
  for (let more = true; more; ) {
    more = (await call<UndoneReply>("POST", `/batches/${batch_id}/undo`)).body.more;
  }
  const living = account.all("SELECT name FROM companies WHERE deleted_at IS NULL");
  expect(living).toEqual([{ name: "Bolt" }]);
  const { id } = account.get<{ id: string }>("SELECT id FROM companies WHERE name = 'Acme'") ?? {};
  await call("POST", "/companies/restore", { ids: [id] });
  const places = "SELECT street FROM company_addresses WHERE company_id = ? AND deleted_at IS NULL";
  expect(account.all(places, id)).toEqual([{ street: "1 Main St" }]);
});

test.each([
  { order: [1, 2, 3], kept: 2 },
  { order: [1, 3, 2], kept: 2 },
  { order: [2, 1, 3], kept: 0 },
  { order: [3, 2, 1], kept: 0 },
])(
  "two imports and an edit that are undone in the order $order leave all as before",
  async (one) => {
    const { call, account } = await testService().signUp();
    const ada = { first_name: "Ada", email: "ada@x.test", city: "Leeds" };
    account.write((tx) => createContact(tx, ada));
    const living = (table: string, columns = "id") =>
      account.all(`SELECT ${columns} FROM ${table} WHERE deleted_at IS NULL`);
    const people = () =>
      living("contacts", "first_name, city, position, company_id IS NULL AS free");
    const all = () => [
      people(),
      ...["companies", "tags", "contact_tags", "contact_addresses"].map((table) => living(table)),
    ];
    const before = all();

    const batch = (at: number) => `0190d5a0-0000-7000-8000-00000000000${at}`;
    const importRows = (at: number, fields: object) => {
      const rows = ["ada@x.test", "ben@x.test"].map((email) => ({ email, ...fields }));
      return call("POST", "/import/contacts", { rows, custom_name: `${at}`, batch_id: batch(at) });
    };
    const address = { street: "1 Main St", city: "Bath" };
    await importRows(1, {
      first_name: "Wrong",
      city: "Bath",
      company: "Oak",
      tags: ["VIP"],
      address,
    });
    await importRows(2, { first_name: "Right", company: "Oak" });
    const ids = account.all<{ id: string }>("SELECT id FROM contacts").map(({ id }) => id);
    const edit = { ids, set: { position: "Owner" }, batch_id: batch(3) };
    await call("POST", "/contacts/bulk-update", edit);

    const kept: UndoneReply["kept"] = [];
    for (const at of one.order) {
      for (let more = true; more; ) {
        const { body } = await call<UndoneReply>("POST", `/batches/${batch(at)}/undo`);
        kept.push(...body.kept);
        more = body.more;
      }
      const stays = { first_name: "Right", city: "Bath", position: "Owner", free: 0 };
      if (at === one.order[0] && one.kept) expect(people()).toEqual([stays, stays]);
    }
    expect(kept.map(({ name }) => name)).toEqual(Array(one.kept).fill("imported · 2"));
    expect(all()).toEqual(before);
    expect(account.all("SELECT * FROM batch_changes")).toEqual([]);
  },
);

test("undoing an import removes its opt-outs, but no earlier or later ones", async () => {
  const { call, account } = await testService().signUp();
  const [ada, ben, cleo, dan] = ["Ada", "Ben", "Cleo", "Dan"].map((first_name, at) => ({
    first_name,
    email: `${at}@x.test`,
    phone: `+1416555010${at}`,
  })) as [Person, Person, Person, Person];
  type Person = Record<"first_name" | "email" | "phone", string>;
  const [adaId, benId = ""] = [ada, ben, cleo].map((person) =>
    account.write((tx) => createContact(tx, person).id),
  );
  const planned = { direction: "outbound", status: "scheduled", to_number: cleo.phone };
  account.write((tx) => insert(tx, "sms_messages", { ...planned, thread_key: "" }));
  await call("POST", "/sms-optouts", { phones: [ada.phone] });
  await call("POST", "/email-suppressions", { emails: [ada.email], source: "imported" });

  const batch = (at: number) => `0190d5a0-0000-7000-8000-00000000000${at}`;
  const rows = [ada, ben, cleo, dan].map((person) => ({ ...person, opted_out: "yes" }));
  const undo = async (at: number) => {
    while ((await call<UndoneReply>("POST", `/batches/${batch(at)}/undo`)).body.more);
  };
  /** Returns the names of opted-out contacts, for texts and for emails. */
  const optedOutNames = async () => {
    const { optouts } = (await call<OptOutsReply>("GET", "/sms-optouts")).body;
    const { suppressions } = (await call<SuppressionsReply>("GET", "/email-suppressions")).body;
    return [optouts, suppressions].map((list) => list.map((entry) => entry.contact_name).sort());
  };
  for (const at of [1, 2]) {
    await call("POST", "/import/contacts", { rows, custom_name: `${at}`, batch_id: batch(at) });
  }
  await undo(1);
  const everybody = ["Ada", "Ben", "Cleo", "Dan"];
  expect(await optedOutNames()).toEqual([everybody, everybody]);

  account.write((tx) => {
    applyKeyword(tx, ben.phone, "STOP", tx.now);
    suppress(tx, ben.email, "unsubscribed");
    unsubscribe(tx, benId, "email");
  });
  await undo(2);
  expect(await optedOutNames()).toEqual([
    ["Ada", "Ben"],
    ["Ada", "Ben"],
  ]);
  const channels =
    "SELECT contact_id, channel FROM campaign_unsubscribes u WHERE deleted_at IS NULL";
  const living = `${channels} AND contact_id IN (SELECT id FROM contacts WHERE deleted_at IS NULL)`;
  expect(account.all(living)).toEqual(
    [adaId, benId].map((contact_id) => ({ contact_id, channel: "email" })),
  );

  expect(account.all("SELECT status FROM sms_messages")).toEqual([{ status: "scheduled" }]);

  // Dan was only in the file. His opt-out comes back when he is restored.
  const { id } =
    account.get<{ id: string }>("SELECT id FROM contacts WHERE first_name = 'Dan'") ?? {};
  await call("POST", "/contacts/restore", { ids: [id] });
  expect(await optedOutNames()).toEqual([
    ["Ada", "Ben", "Dan"],
    ["Ada", "Ben", "Dan"],
  ]);
});

test("the question before an undo counts the contacts with later work, unless they stay", async () => {
  const { call, account } = await testService().signUp();
  const rows = ["Ada", "Ben", "Cleo", "Dan"].map((first_name) => ({ first_name }));
  const importRows = (some: object[], id?: string) =>
    call("POST", "/import/contacts", { rows: some, custom_name: "Fair", batch_id: id });
  const warnings = async () =>
    (await call<ConsequencesReply>("GET", `/batches/${batch_id}/consequences`)).body.consequences;
  await importRows(rows, batch_id);
  expect(await warnings()).toEqual([]);

  const [ada, ben, , dan] = account.all<{ id: string }>("SELECT id FROM contacts ORDER BY rowid");
  for (const contact of [ada, dan]) {
    await call("POST", "/notes", { contact_id: contact?.id, body: "Call back" });
  }
  await call("POST", "/deals", { title: "Roof", contact_id: ben?.id });
  await importRows([{ first_name: "Dan" }]);
  expect(await warnings()).toEqual([expect.stringMatching(/^2 contacts have notes, /)]);
});
