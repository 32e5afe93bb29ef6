import { expect, test } from "vitest";
import type { UndoneReply } from "../../domain/api/import.ts";
import { createContact } from "../contacts/contacts.ts";
import { insert } from "../core/store/account.ts";
import { callShop, OWN } from "../phone/testing.ts";

test("earlier messages and calls go to the imported contact, and nothing else starts", async () => {
  const { client, service, pass } = await callShop({ env: { HALVERY_TEST: "1" } });
  const from = "+14165550111";
  const write = (fields: object) =>
    service.call("POST", "/test/inbound", { to: OWN, from, ...fields });
  await write({ kind: "text", body: "Are you open?" });
  await write({ kind: "call" });
  client.account.write((tx) =>
    insert(tx, "email_messages", {
      direction: "inbound",
      folder: "inbox",
      from_address: "ada@far.test",
      subject: "Roof",
    }),
  );
  const row = { first_name: "Ada", email: "Ada@far.test", phone: "416 555 0111" };
  await client.call("POST", "/import/contacts", { rows: [row], custom_name: "Fair" });
  await pass(1_000);
  await write({ kind: "text", body: "Hello?" });

  const [ada] = client.account.all<{ id: string }>("SELECT id FROM contacts");
  const ownersIn = (table: string) =>
    client.account.all<{ contact_id: string }>(`SELECT contact_id FROM ${table}`);
  expect(ownersIn("sms_messages")).toEqual([{ contact_id: ada?.id }, { contact_id: ada?.id }]);
  expect(client.account.all("SELECT DISTINCT thread_key FROM sms_messages")).toHaveLength(1);
  for (const table of ["calls", "email_messages"]) {
    expect(ownersIn(table), table).toEqual([{ contact_id: ada?.id }]);
  }
});

test("calls, emails and texts stay when an import is undone, and go to the next contact with the number or address", async () => {
  const { client, service, pass } = await callShop({ env: { HALVERY_TEST: "1" } });
  const { account, call } = client;
  const [from, email] = ["+14165550111", "ada@far.test"];
  const idOf = (name: string) =>
    account.get<{ id: string }>(
      "SELECT id FROM contacts WHERE first_name = ? AND deleted_at IS NULL",
      name,
    )?.id ?? "";
  const owners = () =>
    ["sms_messages", "calls", "ai_calls", "email_messages"].map((table) =>
      account.all<{ id: string }>(
        `SELECT DISTINCT contact_id AS id FROM ${table} WHERE deleted_at IS NULL`,
      ),
    );
  const importRows = (batch_id: string, rows: object[]) =>
    call("POST", "/import/contacts", { rows, custom_name: "Spring", batch_id });
  const batch = (at: number) => `0190d5a0-0000-7000-8000-00000000000${at}`;
  const undo = async (at: number) => {
    while ((await call<UndoneReply>("POST", `/batches/${batch(at)}/undo`)).body.more);
    await pass(1_000);
  };
  const zoe = { first_name: "Zoe", phone: "+14165550199" };
  account.write((tx) => createContact(tx, { ...zoe, email: "zoe@far.test" }));

  // A mistake in the file: Zoe's row has Ada's number, too.
  await importRows(batch(1), [
    { first_name: "Wrong", email, phone: from },
    { first_name: "Zoe", email: "zoe@far.test", phone: from },
  ]);
  for (const kind of ["text", "call"]) {
    await service.call("POST", "/test/inbound", { to: OWN, from, kind, body: "Hello?" });
  }
  account.write((tx) => {
    const message = { direction: "inbound", from_address: email, contact_id: idOf("Wrong") };
    insert(tx, "email_messages", { ...message, folder: "inbox", subject: "Roof" });
    const text = { direction: "outbound", to_number: from, thread_key: `c:${idOf("Zoe")}` };
    insert(tx, "sms_messages", { ...text, contact_id: idOf("Zoe"), status: "delivered" });
    const planned = { ...text, thread_key: `c:${idOf("Wrong")}`, contact_id: idOf("Wrong") };
    insert(tx, "sms_messages", { ...planned, body: "Planned", status: "scheduled" });
  });
  account.write((tx) =>
    tx.run(
      `INSERT INTO ai_calls (id, user_id, call_sid, direction, contact_id, started_at, status, created_at, updated_at)
       SELECT id, user_id, call_sid, direction, contact_id, started_at, 'completed', created_at, updated_at FROM calls`,
    ),
  );
  await pass(1_000);
  await undo(1);
  expect(owners()).toEqual(Array(4).fill([{ id: null }]));
  expect(account.all("SELECT body FROM sms_messages WHERE deleted_at IS NOT NULL")).toEqual([
    { body: "Planned" },
  ]);

  await importRows(batch(2), [{ first_name: "Ada", email, phone: from }]);
  await pass(1_000);
  const ada = { id: idOf("Ada") };
  expect(owners()).toEqual(Array(4).fill([ada]));
  const loggedNames = `SELECT DISTINCT metadata ->> '$.contact_name' AS name FROM activity
    WHERE entity_type IN ('sms', 'call', 'email')`;
  expect(account.all(loggedNames)).toEqual([{ name: "Ada" }]);

  // Somebody else who has the number and address already gets the messages at once.
  const again = account.write((tx) => createContact(tx, { first_name: "Eva", email, phone: from }));
  await undo(2);
  await service.passDays(32);
  expect(owners()).toEqual(Array(4).fill([{ id: again.id }]));
});
