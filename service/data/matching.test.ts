import { expect, test } from "vitest";
import { insert } from "../core/store/account.ts";
import { htmlOf } from "../email/outgoing.ts";
import { storeHtml } from "../email/store-message.ts";
import type { Client } from "../testing.ts";
import { accountWithRecords, backupOf, names, password, restore } from "./testing.ts";

test("a merge adds missing records, also to another account, and reports those that it can't store", async () => {
  const { tests, client, ada } = await accountWithRecords();
  const backup = await backupOf(client);
  await client.call("DELETE", `/contacts/${ada}`);
  backup.tables?.contacts?.push({ id: null, first_name: "Nobody" });
  const data = { ...backup, tables: { ...backup.tables, spaceships: [{ id: "s" }] } };
  const { body } = await restore(client, { data, mode: "merge" });
  expect(body).toMatchObject({
    failed: 2,
    errors: [{ table: "contacts" }, { table: "spaceships" }],
  });
  expect(names(client)).toEqual(["Ada"]);

  const other = await tests.signUp();
  await restore(other, { data: backup, mode: "merge" });
  expect(names(other)).toEqual(["Ada"]);
  expect(other.account.all("SELECT DISTINCT user_id FROM contacts")).toEqual([
    { user_id: other.account.id },
  ]);
  const count = (table: string) => other.account.get(`SELECT count(*) AS n FROM ${table}`);
  expect(count("pipelines")).toEqual({ n: 1 });
  expect(count("deals JOIN deal_stages s ON s.id = stage_id")).toEqual({ n: 1 });
  expect(count("(SELECT name FROM contact_statuses GROUP BY name HAVING count(*) > 1)")).toEqual({
    n: 0,
  });
});

test("a replace keeps numbers and mailboxes that were connected since, and the formatting of drafts", async () => {
  const { client, ada } = await accountWithRecords();
  const { account } = client;
  const mailbox = { email_address: "shop@a.test", signature_text: "Maya" };
  const connect = (number: string) =>
    account.write((tx) => {
      const line = insert(tx, "twilio_numbers", { phone_number: number, is_default: 1 });
      tx.run("UPDATE contacts SET preferred_twilio_number_id = ?", line);
      return { line, account_id: insert(tx, "email_accounts", mailbox) };
    });
  const { account_id, line } = connect("+14155550101");
  account.write((tx) => {
    const draft = { account_id, direction: "outbound", received_at: tx.now };
    storeHtml(tx, insert(tx, "email_messages", draft), "<b>Hi</b>");
  });
  const data = await backupOf(client);
  account.write((tx) => {
    tx.run("DELETE FROM email_accounts");
    tx.run("DELETE FROM twilio_numbers");
  });
  const since = connect("+14155550101");
  connect("+14155550102");

  const { body } = await restore(client, { data, mode: "replace", password });
  expect(body).toMatchObject({ errors: [] });
  expect(account.all("SELECT phone_number AS p FROM twilio_numbers ORDER BY p")).toEqual([
    { p: "+14155550101" },
    { p: "+14155550102" },
  ]);
  // The newly connected number replaces the former one.
  const number = "SELECT preferred_twilio_number_id AS id FROM contacts WHERE id = ?";
  expect([account.get(number, ada), line]).toEqual([{ id: since.line }, expect.any(String)]);
  const [draft] = account.all<{ id: string; account_id: string }>("SELECT * FROM email_messages");
  expect(draft?.account_id).toBe(since.account_id);
  expect(htmlOf(account, draft?.id ?? "")).toBe("<b>Hi</b>");
});

test("a merge brings back a tag once, and leaves one primary address", async () => {
  const { client, ada } = await accountWithRecords();
  const deal = client.account.get<{ id: string }>("SELECT id FROM deals");
  const tag = async () => {
    const { body } = await client.call<{ tag: { id: string } }>("POST", "/tags", { name: "VIP" });
    await client.call("POST", `/tags/${body.tag.id}/bulk-add`, { contact_ids: [ada] });
    await client.call("PATCH", `/deals/${deal?.id}/tags`, { add: [body.tag.id] });
    return body.tag.id;
  };
  const first = await tag();
  await client.call("POST", `/contacts/${ada}/addresses`, { city: "Porto", is_primary: 1 });
  const data = await backupOf(client);
  await client.call("DELETE", `/tags/${first}`);
  await tag();
  client.account.write((tx) => tx.run("DELETE FROM contact_addresses"));
  await client.call("POST", `/contacts/${ada}/addresses`, { city: "Faro", is_primary: 1 });

  await restore(client, { data, mode: "merge" });
  const living = (table: string) =>
    client.account.all(`SELECT * FROM ${table} WHERE deleted_at IS NULL`);
  expect(living("tags")).toMatchObject([{ name: "VIP" }]);
  expect([living("contact_tags").length, living("deal_tags").length]).toEqual([1, 1]);
  expect(living("contact_addresses")).toMatchObject([
    { city: "Faro", is_primary: 1 },
    { city: "Porto", is_primary: 0 },
  ]);
});

test("a merge doesn't double the saved views that every account begins with", async () => {
  const { tests, client } = await accountWithRecords();
  const view = { entity_type: "contact", name: "Leads", filter_json: "{}" };
  await client.call("POST", "/saved-views", view);
  const backup = await backupOf(client);
  const other = await tests.signUp();
  await other.call("POST", "/saved-views", view);
  await restore(other, { data: backup, mode: "merge" });
  expect(other.account.all("SELECT name FROM saved_views ORDER BY name")).toEqual([
    { name: "Active leads" },
    { name: "Leads" },
    { name: "Priority clients" },
  ]);
});

test("a mailbox that both accounts have is merged without double emails", async () => {
  const { tests, client } = await accountWithRecords();
  const other = await tests.signUp();
  for (const { account } of [client, other]) {
    account.write((tx) => {
      const account_id = insert(tx, "email_accounts", { email_address: "shop@a.test" });
      const folder = { account_id, path: "INBOX", uid_validity: "1", last_uid: 7, first_uid: 1 };
      const folder_id = insert(tx, "email_folders", folder);
      const mail = { account_id, direction: "inbound", received_at: tx.now };
      const message_id = insert(tx, "email_messages", { ...mail, header_id: "<1@far.test>" });
      insert(tx, "email_places", { folder_id, uid: 7, message_id });
      insert(tx, "email_attachments", { message_id, filename: "a.pdf", size_bytes: 5 });
      // Equal drafts can't be recognized, so none is left out.
      insert(tx, "email_messages", { ...mail, direction: "outbound", folder: "drafts" });
    });
  }
  const { body } = await restore(other, { data: await backupOf(client), mode: "merge" });
  expect(body.errors).toEqual([]);
  const count = (table: string) => other.account.all(`SELECT id FROM ${table}`).length;
  expect(
    ["accounts", "folders", "places", "attachments", "messages"].map((name) =>
      count(`email_${name}`),
    ),
  ).toEqual([1, 1, 1, 1, 3]);
});

test("a merge replaces the stages of a new account, and fills in missing settings", async () => {
  const { tests, client } = await accountWithRecords();
  await client.call("POST", "/role-templates/apply", { role: "roofing" });
  await client.call("POST", "/contact-statuses", { name: "On the roof" });
  const forward = { mobile_fallback_number: "+14165550122", call_forwarding_enabled: true };
  await client.call("PATCH", "/call-settings", { ...forward, call_recording_enabled: true });
  const line = { sms_optout_append_enabled: 1, sms_optout_disclosure_text: "STOP ends this" };
  await client.call("PATCH", "/me", { ...line, company_name: "Roofs Ltd" });
  const data = await backupOf(client);
  const stages = ({ account }: Client) =>
    ["deal_stages", "contact_statuses"].flatMap((table) =>
      account
        .all<{ name: string }>(
          `SELECT name FROM ${table} WHERE deleted_at IS NULL ORDER BY position`,
        )
        .map(({ name }) => name),
    );

  const [fresh, used] = [await tests.signUp(), await tests.signUp()];
  for (const { call } of [fresh, used]) {
    await call("POST", "/role-templates/apply", { role: "coaching" });
    await call("POST", "/contact-statuses/apply-template", { role: "coaching" });
    await call("POST", "/demo-data");
  }
  await used.call("POST", "/deals", { title: "Own" });
  await used.call("PATCH", "/call-settings", { mobile_fallback_number: "+14165550133" });
  await used.call("PATCH", "/me", { company_name: "Own Ltd" });
  const { body } = await restore(fresh, { data, mode: "merge" });
  expect(body).toMatchObject({ errors: [], recording_off: true });
  expect(stages(fresh)).toEqual(stages(client));
  const lost = `SELECT id FROM deals WHERE stage_id NOT IN (SELECT id FROM deal_stages WHERE deleted_at IS NULL)`;
  expect(fresh.account.all(lost)).toEqual([]);
  const without = `SELECT id FROM contacts WHERE status_id NOT IN (SELECT id FROM contact_statuses WHERE deleted_at IS NULL)`;
  expect(fresh.account.all(without)).toEqual([]);
  const settings = await fresh.call("GET", "/call-settings");
  expect(settings.body).toMatchObject({ ...forward, call_recording_enabled: false });
  const me = await fresh.call<{ user: object }>("GET", "/me");
  expect(me.body.user).toMatchObject({ ...line, company_name: "Roofs Ltd" });

  const own = stages(used);
  await restore(used, { data, mode: "merge" });
  expect(stages(used)).toEqual(expect.arrayContaining(own));
  const kept = await used.call("GET", "/call-settings");
  expect(kept.body).toMatchObject({ mobile_fallback_number: "+14165550133" });
  const still = await used.call<{ user: object }>("GET", "/me");
  expect(still.body.user).toMatchObject({ company_name: "Own Ltd" });
});

test("workflows and campaigns of a merged backup use the account's own statuses and stages", async () => {
  const { tests, client } = await accountWithRecords();
  const other = await tests.signUp();
  const idsIn = ({ account }: Client) =>
    ["contact_statuses", "deal_stages"].map(
      (table) => account.get<{ id: string }>(`SELECT id FROM ${table} ORDER BY position`)?.id ?? "",
    );
  const [[status = "", stage = ""], here] = [idsIn(client), idsIn(other)];
  const steps = [
    { type: "set_status", config: { status } },
    { type: "create_deal", config: { title: "Roof", stage_id: stage } },
  ];
  await client.call("POST", "/workflows", { name: "W", trigger_type: "manual", steps });
  const audience_filter = { all: [{ type: "status", op: "is", value: [status] }] };
  await client.call("POST", "/campaigns", { name: "News", audience_filter });
  await restore(other, { data: await backupOf(client), mode: "merge" });
  const stored = other.account.get(
    `SELECT json_array(w.steps ->> '$[0].config.status', w.steps ->> '$[1].config.stage_id') AS steps,
       audience_filter ->> '$.all[0].value[0]' AS audience FROM workflows w, campaigns`,
  );
  expect(stored).toEqual({ steps: JSON.stringify(here), audience: here[0] });
});
