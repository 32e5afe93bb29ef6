import { expect, test } from "vitest";
import { insert } from "../ground/store/account.ts";
import { callShop, OWN } from "../phone/testing.ts";

test("who wrote and called before they were imported has it all on their page, and nothing else starts", async () => {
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
  const kept = (table: string) =>
    client.account.all<{ contact_id: string }>(`SELECT contact_id FROM ${table}`);
  expect(kept("sms_messages")).toEqual([{ contact_id: ada?.id }, { contact_id: ada?.id }]);
  expect(client.account.all("SELECT DISTINCT thread_key FROM sms_messages")).toHaveLength(1);
  for (const table of ["calls", "email_messages"]) {
    expect(kept(table), table).toEqual([{ contact_id: ada?.id }]);
  }
});
