import { statSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { isDiskFull } from "../../../domain/storage-faults.ts";
import { backupOf, password, restore } from "../../data/testing.ts";
import { testService } from "../../testing.ts";
import { saveFile } from "../files/store.ts";
import { insert } from "./account.ts";

const disk = vi.hoisted(() => ({ megabytes: 10_000 }));
vi.mock("node:fs", async (original) => ({
  ...(await original<typeof import("node:fs")>()),
  statfsSync: () => ({ bavail: disk.megabytes, bsize: 2 ** 20 }),
}));

const notes = "x".repeat(50_000);

test.each([
  ["an account that has its full size", "ACCOUNT_FULL", { HALVERY_ACCOUNT_GB: "0.005" }, 10_000],
  ["a disk that is nearly full", "STORAGE_FULL", {}, 90],
])("on %s nothing more is saved, and everything else works", async (_, error, env, megabytes) => {
  const tests = testService({ ownComputer: false, env });
  const client = await tests.signUp();
  const add = () =>
    client.call<{ contact: { id: string } }>("POST", "/contacts", { first_name: "Ada", notes });
  const { id } = (await add()).body.contact;
  disk.megabytes = megabytes;
  const data_b64 = Buffer.from(notes).toString("base64");
  const file = { entity_type: "contact", entity_id: id, name: "a.txt", data_b64 };
  for (const put of [add, () => client.call("POST", "/record-files", file)]) {
    let reply = await put();
    for (let times = 0; times < 100 && reply.status < 300; times++) reply = await put();
    expect([reply.status, reply.body]).toMatchObject([507, { error }]);
  }
  // Opt-outs are still saved.
  for (let i = 0; i < 40; i++) {
    const phones = [`+141655501${10 + i}`];
    expect((await client.call("POST", "/sms-optouts", { phones })).status).toBeLessThan(300);
  }
  expect((await backupOf(client)).tables?.contacts?.length).toBeGreaterThan(0);
  expect((await client.call("DELETE", `/contacts/${id}`)).status).toBe(200);
  // Restoring an empty backup resets the account.
  const reset = { data: { schema_version: 2 }, mode: "replace", password };
  expect((await restore(client, reset)).status).toBe(200);
  const newcomer = { email: "new@shop.test", password: "correct horse" };
  const signUp = await tests.call("POST", "/signup", newcomer);
  expect(signUp.status).toBe(error === "STORAGE_FULL" ? 507 : 200);
  const program = { client_name: "Helper", redirect_uris: ["https://helper.test/back"] };
  const introduced = await tests.call("POST", "/oauth/register", program);
  expect(introduced.status).toBe(error === "STORAGE_FULL" ? 507 : 201);
  disk.megabytes = 10_000;
});

test("on the user's own computer, only the free disk limits files, and records are always saved", async () => {
  const { service, signUp } = testService();
  const client = await signUp();
  const { account } = client;
  const add = () =>
    client.call<{ contact: { id: string } }>("POST", "/contacts", { first_name: "Ada" });
  const { id } = (await add()).body.contact;
  const owner = { entity_type: "contact", entity_id: id };
  const attach = async () =>
    (await client.call("POST", "/record-files", { ...owner, name: "a.txt", data_b64: "YQ==" }))
      .status;
  const saveByJob = (options: { isSent?: boolean }) =>
    saveFile(account, Buffer.from("a"), options).then(
      () => "saved",
      (error) => isDiskFull(error) && "waits",
    );
  const longNote = () => account.write((tx) => insert(tx, "notes", { body: "x".repeat(100_000) }));
  await attach();
  account.write((tx) => tx.run("UPDATE record_files SET size_bytes = ?", 5 * 2 ** 30));
  const { body } = await client.call("GET", `/record-files?${new URLSearchParams(owner)}`);
  expect(body).toMatchObject({ quota_bytes: 5 * 2 ** 30 + 9_800 * 2 ** 20 });
  for (const [megabytes, attached, arrived, sent, full] of [
    [201, 201, "saved", "saved", undefined],
    [150, 507, "saved", "saved", undefined],
    [90, 507, "waits", "saved", "STORAGE_FULL"],
    [40, 507, "waits", "waits", "STORAGE_FULL"],
  ]) {
    disk.megabytes = Number(megabytes);
    expect(await attach()).toBe(attached);
    expect([await saveByJob({}), await saveByJob({ isSent: true })]).toEqual([arrived, sent]);
    expect(service.sizes.whyFull(account)?.code).toBe(full);
    expect((await add()).status).toBe(201);
  }
  // Jobs and guests can't use the rest.
  expect(longNote).toThrow("full");
  disk.megabytes = 90;
  longNote();
  disk.megabytes = 10_000;
});

test("the writes that a full account still allows can't fill the disk, however often they are repeated", async () => {
  const tests = testService({ ownComputer: false });
  const client = await tests.signUp();
  const { account } = client;
  const { id } = (
    await client.call<{ contact: { id: string } }>("POST", "/contacts", { first_name: "Ada" })
  ).body.contact;
  const { token } = (await client.call<{ token: string }>("POST", "/mcp-keys", { name: "Key" }))
    .body;
  disk.megabytes = 90;
  let count = 0;
  const emails = () => Array.from({ length: 20_000 }, () => `${++count}.${"x".repeat(60)}@x.test`);
  const sql =
    "INSERT INTO settings (id, user_id, key, value, created_at, updated_at) VALUES (?, ?, ?, ?, '', '')";
  const args = () => [`${++count}`, account.id, `${count}`, "x".repeat(1_000_000)];
  const note = { contact_id: id, body: "x".repeat(20_000) };
  const writtenByJob = async () => {
    try {
      account.write((tx) => insert(tx, "notes", { body: "x".repeat(1_000_000) }));
      return { status: 201 };
    } catch (error) {
      return { status: isDiskFull(error) ? 507 : 500 };
    }
  };
  const writes = [
    () => client.call("POST", "/email-suppressions", { emails: emails() }),
    () => client.call("POST", "/internal/desktop-sql", { sql, args: args() }),
    () => tests.as(token)("POST", "/tools/create_note", note),
    writtenByJob,
  ];
  const before = statSync(account.path).size;
  for (const write of writes) {
    let { status } = await write();
    for (let times = 0; times < 50 && status < 300; times++) ({ status } = await write());
    expect(status).toBe(507);
  }
  account.connection.raw.exec("PRAGMA wal_checkpoint(TRUNCATE)");
  expect(statSync(account.path).size - before).toBeLessThan(10 * 2 ** 20);
  expect((await client.call("DELETE", `/contacts/${id}`)).status).toBe(200);
  disk.megabytes = 10_000;
});
