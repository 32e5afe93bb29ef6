import {
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { areas } from "../areas.ts";
import { createContact } from "../contacts/contacts.ts";
import { damagePage } from "../data/testing.ts";
import { type Client, lockDatabase, testService } from "../testing.ts";
import { type AccountsOptions, openAccounts } from "./accounts.ts";
import { openDirectory } from "./identity/directory.ts";
import { schedule } from "./jobs/jobs.ts";

const ask = ({ call }: Client) => call("GET", "/record-files?entity_type=contact&entity_id=x");

test.each([
  ["missing", (path: string) => rmSync(path)],
  ["empty", (path: string) => writeFileSync(path, "")],
  ["damaged", (path: string) => writeFileSync(path, "no database at all".repeat(100))],
])(
  "if an account's file is %s, the user is told, and can continue once it is restored",
  async (_, harm) => {
    const service = testService();
    const client = await service.signUp("maya@shop.test");
    const { path } = client.account;
    client.account.write((tx) => createContact(tx, { first_name: "Ana" }));
    service.service.close();
    renameSync(path, `${path}.away`);
    writeFileSync(path, "x");
    harm(path);
    const before = readdirSync(join(path, ".."));
    service.restart();

    // None of these files can be exported.
    const message = expect.stringMatching(new RegExp(`^(?!.*Export).*${path}`));
    const told = { error: "RECORDS_UNAVAILABLE", message };
    const signIn = { email: "maya@shop.test", password: "correct horse" };
    expect((await ask(client)).body).toMatchObject(told);
    expect((await service.call("POST", "/login", signIn)).body).toMatchObject(told);
    await service.service.tick();
    expect(readdirSync(join(path, ".."))).toEqual(before);

    renameSync(`${path}.away`, path);
    expect((await ask(client)).status).toBe(200);
    expect(client.account.all("SELECT first_name FROM contacts")).toEqual([{ first_name: "Ana" }]);
  },
);

test("the user is told if the disk can't be written", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const tests = testService();
  const client = await tests.signUp();
  tests.restart();
  // SQLite can't write next to the file either.
  mkdirSync(`${tests.service.account(client.account.id).path}-wal`);
  const message = expect.stringContaining("can't be written. Nothing was saved.");
  const told = { error: "RECORDS_UNAVAILABLE", message };
  expect((await ask(client)).body).toEqual(told);

  // The system's error for a file that was open when the disk became read-only.
  const other = await tests.signUp();
  vi.spyOn(other.account.connection, "transaction").mockImplementation(() => {
    throw Object.assign(new Error("disk I/O error"), { errcode: 778 });
  });
  expect((await other.call("POST", "/contacts", { first_name: "Ana" })).body).toEqual(told);
});

test("if the directory is missing, the service doesn't start and creates no new one", async () => {
  const service = testService();
  await service.signUp("maya@shop.test");
  const path = join(service.service.dataDir, "directory.db");
  service.service.close();
  renameSync(path, `${path}.away`);
  expect(() => service.restart()).toThrow(path);
  expect(existsSync(path)).toBe(false);
  renameSync(`${path}.away`, path);
  service.restart();
  const signIn = { email: "maya@shop.test", password: "correct horse" };
  expect((await service.call("POST", "/login", signIn)).status).toBe(200);
});

test("other users of the computer can't read the data folder", async () => {
  const service = testService();
  const { account } = await service.signUp();
  const { dataDir } = service.service;
  for (const name of ["directory.db", "secret.key", "accounts"])
    chmodSync(join(dataDir, name), 0o755);
  chmodSync(account.path, 0o644);
  service.restart();
  const open = readdirSync(dataDir).filter((name) => statSync(join(dataDir, name)).mode & 0o077);
  expect(open).toEqual([]);
});

function manyAccounts(options: Partial<AccountsOptions> = {}) {
  const { folder = mkdtempSync(join(tmpdir(), "halvery-accounts-")) } = options;
  const now = () => new Date("2027-03-01T09:00:00Z");
  const exists = { assertExists: () => {}, ownComputer: true, inspectAfter: 1e9 };
  const directory = openDirectory(join(folder, "directory"), new Uint8Array());
  const accounts = openAccounts({ folder, directory, areas, now, ...exists, ...options });
  onTestFinished(() => {
    accounts.close();
    rmSync(folder, { recursive: true, force: true });
  });
  return accounts;
}

test("many accounts work with only a few open files", () => {
  const accounts = manyAccounts({ maxOpen: 3 });
  const ids = Array.from({ length: 8 }, (_, i) => `a${i}`);
  const held = ids.map((id) => {
    accounts.create(id);
    return accounts.get(id);
  });
  for (const round of [1, 2]) {
    for (const account of held)
      account.write((tx) => createContact(tx, { first_name: account.id }));
    expect(held.filter(({ isOpen }) => isOpen).length).toBe(3);
    for (const account of held) {
      expect(account.all("SELECT first_name FROM contacts")).toEqual(
        Array(round).fill({ first_name: account.id }),
      );
    }
  }
});

test("damage that hides records is found, the error says how to recover, and nothing more is written", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const accounts = manyAccounts({ inspectAfter: 0 });
  accounts.create("maya");
  const path = accounts.get("maya").path;
  accounts.get("maya").write((tx) => {
    for (let i = 0; i < 500; i++)
      createContact(tx, { first_name: `Person ${i}`, notes: "x".repeat(99) });
  });
  accounts.get("maya").close();
  const whole = readFileSync(path);
  // Changes a letter of a name in the index, but not in the contact.
  const at = whole.lastIndexOf("person 250");
  const file = openSync(path, "r+");
  writeSync(file, "q", at);
  closeSync(file);

  const copy = `${path}-before-update`;
  writeFileSync(copy, whole);
  const account = accounts.get("maya");
  const save = () => account.write((tx) => createContact(tx, { first_name: "Liam" }));
  await expect.poll(() => log.mock.calls.length).toBeGreaterThan(0);
  expect(save).toThrow(/damaged.*maya\.db.*restore a backup/);
  expect(account.damage?.message).toContain(`in its place, which is ${copy}`);
  expect(account.damage?.message).toContain("delete maya.db-wal and maya.db-shm");
  expect(account.all("SELECT id FROM contacts").length).toBeGreaterThan(490);
});

test("a failed update changes nothing, names its account, and doesn't affect others", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const folder = mkdtempSync(join(tmpdir(), "halvery-accounts-"));
  const before = manyAccounts({ folder });
  for (const id of ["ana", "ben"]) before.create(id);
  before.get("ana").write((tx) => createContact(tx, { first_name: "Trouble" }));
  before.close();

  const run = "INSERT INTO contacts SELECT * FROM contacts";
  const update = { migrations: [{ name: "next:1", writtenAt: "2999-01-01", run }] };
  const after = manyAccounts({ folder, areas: [...areas, update] });
  expect(() => after.get("ana").all("SELECT 1")).toThrow(/as they were.*ana\.db.*next:1/);
  expect(after.get("ben").all("SELECT 1")).toHaveLength(1);
  const again = manyAccounts({ folder });
  expect(again.get("ana").all("SELECT first_name FROM contacts")).toHaveLength(1);
});

test.each([
  ["doesn't use the damaged table", "CREATE TABLE more (name TEXT)", undefined],
  [
    "changes the damaged table",
    "UPDATE contacts SET city = 'Porto'",
    /version that you had before/,
  ],
])("an update that %s opens the account, or says how to recover", (_, run, told) => {
  for (const way of ["warn", "error"] as const) {
    const log = vi.spyOn(console, way).mockImplementation(() => {});
    onTestFinished(() => log.mockRestore());
  }
  const folder = mkdtempSync(join(tmpdir(), "halvery-accounts-"));
  const before = manyAccounts({ folder });
  before.create("ana");
  const { path } = before.get("ana");
  before.get("ana").write((tx) => {
    for (let i = 0; i < 500; i++) createContact(tx, { first_name: `Person ${i}` });
  });
  before.close();
  damagePage(path, "contacts", "Person 250", (page) => page.fill(0x77, 0, 4_096));

  const update = { migrations: [{ name: "next:1", writtenAt: "2999-01-01", run }] };
  const after = manyAccounts({ folder, areas: [...areas, update] });
  const look = () => after.get("ana").all("SELECT first_name FROM contacts LIMIT 1");
  if (!told) return expect(look()).toHaveLength(1);
  expect(look).toThrow(told);
  const again = manyAccounts({ folder });
  expect(again.get("ana").all("SELECT first_name FROM contacts LIMIT 1")).toHaveLength(1);
});

test("a damaged account doesn't affect the one that replaces it in memory", () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => log.mockRestore());
  const accounts = manyAccounts({ maxOpen: 1 });
  for (const id of ["ana", "ben"]) accounts.create(id);
  const { path, connection } = accounts.get("ana");
  // Like after a restart, with nothing in memory.
  connection.raw.exec("PRAGMA shrink_memory");
  const { size } = statSync(path);
  writeFileSync(path, Buffer.alloc(size, "no database at all"));
  expect(accounts.get("ben").all("SELECT id FROM contacts")).toEqual([]);
});

test("after a restart, only accounts with due jobs or changed files are opened", async () => {
  const tests = testService();
  const clients = await Promise.all(["idle", "due", "back"].map(() => tests.signUp()));
  const [idle, due, back] = clients.map(({ account }) => account.id);
  for (const { account } of clients) account.write((tx) => tx.run("DELETE FROM jobs"));
  const soon = { kind: "test", key: "test", dueAt: 1_000 };
  tests.service.account(due ?? "").write((tx) => schedule(tx, soon));
  await tests.service.tick();
  tests.restart();
  const isOpen = (id = "") => tests.service.account(id).isOpen;
  utimesSync(tests.service.account(back ?? "").path, 1, 1);
  await tests.service.tick();
  expect([idle, due, back].map(isOpen)).toEqual([false, false, true]);
  tests.setTime(2_000);
  await tests.service.tick();
  expect([idle, due, back].map(isOpen)).toEqual([false, true, true]);
});

test("events are passed on only until another process begins to write", async () => {
  const tests = testService();
  const { account } = await tests.signUp();
  await tests.service.tick();
  account.write((tx) => {
    for (let i = 0; i < 150; i++) createContact(tx, { first_name: `Person ${i}` });
  });
  vi.spyOn(account.connection, "isLocked").mockReturnValueOnce(false).mockReturnValue(true);
  await tests.service.startJobs(account);
  const left = account.get("SELECT count(*) AS count FROM events WHERE listeners IS NULL");
  expect(left).toEqual({ count: 50 });
});

test("a job that is due while another process writes starts right afterwards", async () => {
  const tests = testService();
  const { account } = await tests.signUp();
  await tests.service.tick();
  account.write((tx) => schedule(tx, { kind: "test", key: "test", dueAt: 0 }));
  const tries = () => account.get("SELECT tries FROM jobs WHERE key = 'test'");
  const other = await lockDatabase(account);
  await tests.service.tick();
  expect(tries()).toEqual({ tries: 0 });
  other.close();
  await tests.service.tick();
  expect(tries()).toEqual({ tries: 1 });
});
