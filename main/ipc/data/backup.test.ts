import { expect, test, vi } from "vitest";
import { dataDesktop } from "../../io/testing.ts";

const password = "correct horse";
const day = new Date().toISOString().slice(0, 10);

test("a backup can be saved, and restored by merging or replacing", async () => {
  const { api, client, choose, saved } = await dataDesktop();
  const add = (first_name: string) => client.call("POST", "/contacts", { first_name });
  await add("Ada");
  await api.export.json();
  const backup = saved.get(`halvery_backup_${day}.json`) ?? "";
  expect(backup).toBe(JSON.stringify(JSON.parse(backup), null, 2));

  const path = await choose("backup.json", `\ufeff${backup}`, "backup");
  await add("Ben");
  const countContacts = async () => (await api.db.stats()).contacts;
  expect(await api.import.restore(path, "merge")).toMatchObject({
    ok: true,
    mode: "merge",
    imported: 0,
  });
  expect(await countContacts()).toBe(2);
  expect(await api.import.restore(path, "replace", { password: "" })).toMatchObject({
    ok: false,
    code: "PASSWORD_REQUIRED",
  });
  expect(await api.import.restore(path, "replace", { password: "wrong" })).toMatchObject({
    ok: false,
    code: "WRONG_PASSWORD",
  });
  expect(await countContacts()).toBe(2);
  const replaced = await api.import.restore(path, "replace", { password, code: " " });
  expect(replaced).toMatchObject({ ok: true, failed: 0, kept_tables: [] });
  expect(await countContacts()).toBe(1);

  expect(await api.db.reset({ password })).toEqual({ ok: true });
  expect(await countContacts()).toBe(0);
});

test.each([
  ["no JSON", "{", "File is not valid JSON. Pick a backup produced by Export everything."],
  ["null", "null", "Unsupported backup schema (got undefined, expected 2)."],
  ["another version", '{"schema_version":"2"}', "Unsupported backup schema (got 2, expected 2)."],
  ["no records", '{"schema_version":2,"tables":{"contacts":[]}}', "holds no records"],
])("a file with %s is refused before the password is checked", async (_, content, message) => {
  const { api, choose } = await dataDesktop();
  const path = await choose("backup.json", content, "backup");
  await expect(api.import.restore(path, "replace", { password: "" })).rejects.toThrow(message);
});

test("an incomplete backup is refused, even if its beginning is correct", async () => {
  const { api, choose, client } = await dataDesktop();
  const cut =
    '{"schema_version": 2, "tables": {"contacts": [{"id": "c1", "first_name": "Ada"}, {"id';
  const path = await choose("backup.json", cut, "backup");
  await expect(api.import.restore(path, "merge")).rejects.toThrow("File is not valid JSON.");
  expect(client.account.all("SELECT id FROM contacts")).toEqual([]);
});

test("if records are missing in a backup, `backupLacks` says which", async () => {
  const { api, service } = await dataDesktop();
  const backup = { schema_version: 2, tables: {}, missing: { contacts: 1208, contact_tags: null } };
  const answer = vi.spyOn(service.service, "fetch");
  answer.mockImplementation(async () => new Response(JSON.stringify(backup, null, 2)));
  await api.export.json();
  expect(await api.export.backupLacks()).toMatch(
    /lacks contacts \(1,208\), contact tags \(some\)\.$/,
  );

  answer.mockImplementation(async () => new Response('{"schema_version": 2}'));
  await api.export.json();
  expect(await api.export.backupLacks()).toBeNull();

  const refusal = { error: "RECORDS_UNAVAILABLE", message: "The file is missing." };
  answer.mockImplementation(async () => Response.json(refusal, { status: 503 }));
  await expect(api.export.json()).rejects.toThrow("The file is missing.");
});

test("after too many tries, the error has a text for the user", async () => {
  const { api, service } = await dataDesktop();
  const bodies: unknown[] = [];
  vi.spyOn(service.service, "fetch").mockImplementation(async (request) => {
    bodies.push(await request.json());
    return new Response("", { status: 429 });
  });
  expect(await api.db.reset({ password, code: "123 456" })).toEqual({
    ok: false,
    code: "RATE_LIMITED",
    message: "Too many attempts. Wait an hour and try again.",
  });
  expect(bodies).toEqual([
    { data: { schema_version: 2 }, mode: "replace", password, code: "123456" },
  ]);
  expect(await api.db.stats()).toMatchObject({ contacts: 0, failed: true });
});
