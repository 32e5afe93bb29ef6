import { randomUUID } from "node:crypto";
import { existsSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import type { RestoreReply } from "../../../domain/api/data.ts";
import type {
  ContactPhotoReply,
  ContactPhotosReply,
  RecordFileReply,
  RecordFilesReply,
} from "../../../domain/api/files.ts";
import { type Client, openFiles, testService } from "../../testing.ts";
import { insert } from "../store/account.ts";
import { copyWithin, SNAPSHOT_END } from "../store/copies.ts";
import { contentType } from "./content.ts";
import { hasFile, pathOf, storeFile, sweepFiles } from "./store.ts";

const JPEG = Buffer.from("\xff\xd8\xff\xe0 a picture", "latin1");
const PREVIEW = Buffer.from("\xff\xd8\xff\xe0 small", "latin1");
const PAPER = Buffer.from("%PDF-1.7 the contract");
const text = (content: Buffer) => content.toString("base64");

async function start() {
  const tests = testService();
  const client = await tests.signUp();
  const bytes = async (path: string, { token } = client) => {
    const headers = { authorization: `Bearer ${token}` };
    const reply = await tests.service.fetch(new Request(`http://service${path}`, { headers }));
    return [
      reply.status,
      reply.headers.get("content-type"),
      Buffer.from(await reply.arrayBuffer()),
    ];
  };
  return { ...tests, tests, client, bytes };
}

async function contact({ call }: Client, first_name = "Ana"): Promise<string> {
  const { body } = await call<{ contact: { id: string } }>("POST", "/contacts", { first_name });
  return body.contact.id;
}

async function attach({ call }: Client, entity_id: string, content = JPEG, more = {}) {
  const body = { entity_type: "contact", entity_id, name: "Shop.jpg", data_b64: text(content) };
  return call<RecordFileReply>("POST", "/record-files", { ...body, ...more });
}

const list = async ({ call }: Client, id: string) =>
  (await call<RecordFilesReply>("GET", `/record-files?entity_type=contact&entity_id=${id}`)).body;

const onDisk = ({ account }: Client) => readdirSync(`${account.path}-files`);

const isLinux = process.platform === "linux";
test.runIf(isLinux)("a file that is asked for and never fetched isn't open", async () => {
  const { tests, client } = await start();
  const { body } = await attach(client, await contact(client));
  const url = `http://service/record-files/${body.file.id}/view`;
  const headers = { authorization: `Bearer ${client.token}` };
  expect((await tests.service.fetch(new Request(url, { headers, method: "HEAD" }))).status).toBe(
    200,
  );
  const left = await tests.service.fetch(new Request(url, { headers }));
  expect(openFiles(`${client.account.path}-files`)).toEqual([]);
  const reader = left.body?.getReader();
  expect((await reader?.read())?.value?.length).toBe(JPEG.length);
  await reader?.cancel();
  await expect.poll(() => openFiles(`${client.account.path}-files`)).toEqual([]);
});

test("a file of a record is listed, shown, renamed and deleted for good", async () => {
  const { client, bytes } = await start();
  const id = await contact(client);
  const { body } = await attach(client, id, JPEG, {
    content_type: "text/html",
    data_b64: `data:image/jpeg;base64,${text(JPEG)}`,
    thumb_b64: text(PREVIEW),
  });
  const { file } = body;
  await attach(client, id, PAPER, { name: "Contract.pdf" });
  expect(await list(client, id)).toMatchObject({
    files: [
      { name: "Contract.pdf", content_type: "application/pdf", is_picture: false },
      { ...file, content_type: "image/jpeg", size_bytes: JPEG.length, is_picture: true },
    ],
    used_bytes: JPEG.length + PAPER.length,
  });
  const path = `/record-files/${file.id}`;
  expect(await bytes(`${path}/view`)).toEqual([200, "image/jpeg", JPEG]);
  expect(await bytes(`${path}/thumb`)).toEqual([200, "image/jpeg", PREVIEW]);
  await client.call("PUT", `${path}/thumb`, { thumb_b64: text(JPEG) });
  expect(await bytes(`${path}/thumb`)).toEqual([200, "image/jpeg", JPEG]);
  const renamed = await client.call<RecordFileReply>("PATCH", path, { name: " Front " });
  expect(renamed.body.file.name).toBe("Front");

  expect(onDisk(client)).toHaveLength(3);
  expect((await client.call("DELETE", path)).status).toBe(200);
  expect(onDisk(client)).toHaveLength(1);
  expect((await bytes(`${path}/download`))[0]).toBe(404);
});

test("a file that can't be stored is refused and leaves nothing on the disk", async () => {
  const { client, signUp } = await start();
  const id = await contact(client);
  await attach(client, id);
  const stranger = await signUp();
  expect((await attach(stranger, id)).status).toBe(400);
  for (const more of [
    { data_b64: "" },
    { data_b64: "a?" },
    { entity_type: "task" },
    { name: " " },
  ]) {
    expect((await attach(client, id, JPEG, more)).status, JSON.stringify(more)).toBe(400);
  }
  expect(onDisk(client)).toHaveLength(1);
});

test("a contact has one photo, which is deleted, restored and purged with the contact", async () => {
  const { client, bytes, passDays } = await start();
  const [id, other] = [await contact(client), await contact(client, "Anna")];
  const photos = async () =>
    (await client.call<ContactPhotosReply>("GET", "/contact-photos")).body.photos;
  const set = async (contactId: string, photo: Buffer) => {
    const body = { photo_b64: text(photo) };
    return (await client.call<ContactPhotoReply>("PUT", `/contact-photos/${contactId}`, body)).body;
  };
  await set(id, PREVIEW);
  const { file_id } = await set(id, JPEG);
  expect(await set(id, JPEG)).toEqual({ file_id });
  expect(await set(id, PAPER)).toMatchObject({ error: "INVALID_BODY" });
  expect(await photos()).toEqual({ [id]: file_id });
  expect(await bytes(`/record-files/${file_id}/view`)).toEqual([200, "image/jpeg", JPEG]);
  expect((await list(client, id)).used_bytes).toBe(JPEG.length);
  expect(onDisk(client)).toHaveLength(1);

  await set(other, PREVIEW);
  await attach(client, other, PAPER);
  await client.call("POST", "/contacts/merge", { keep_id: id, merge_ids: [other] });
  expect(await photos()).toEqual({ [id]: file_id });
  expect((await list(client, id)).files.map(({ name }) => name).sort()).toEqual([
    "Photo of Anna.jpeg",
    "Shop.jpg",
  ]);

  await client.call("DELETE", `/contacts/${id}`);
  expect(await photos()).toEqual({});
  await client.call("POST", "/contacts/restore", { ids: [id] });
  expect(await photos()).toEqual({ [id]: file_id });
  await client.call("DELETE", `/contacts/${id}`);
  for (const name of onDisk(client)) utimesSync(join(`${client.account.path}-files`, name), 0, 0);
  await passDays(1);
  expect(onDisk(client)).toHaveLength(3);
  await passDays(31);
  expect(onDisk(client)).toEqual([]);
});

test("no file is deleted after a newer version has used the account, because its rows may use the file", async () => {
  const { client, passDays } = await start();
  const { body } = await attach(client, await contact(client), PAPER);
  await storeFile(client.account, PAPER, () => {});
  for (const name of onDisk(client)) utimesSync(join(`${client.account.path}-files`, name), 0, 0);
  const later = "INSERT INTO schema_steps VALUES ('from-next-year:1', '2028-01-01')";
  client.account.write((tx) => tx.run(later));
  await client.call("DELETE", `/record-files/${body.file.id}`);
  await passDays(2);
  expect(onDisk(client)).toHaveLength(2);
  client.account.write((tx) => tx.run("DELETE FROM schema_steps WHERE name LIKE 'from-next%'"));
  await passDays(1);
  expect(onDisk(client)).toEqual([]);
});

test("a file is kept if only a copy uses it that is made during the clean-up", async () => {
  const { client } = await start();
  const { account } = client;
  await storeFile(account, PAPER, () => {});
  const lay = (count: number) => Array.from({ length: count }, () => randomUUID());
  const [named, strays] = [lay(1_500), lay(100)];
  for (const id of [...named, ...strays]) {
    const path = pathOf(account, id);
    writeFileSync(path, "");
    utimesSync(path, 0, 0);
  }
  account.write((tx) => {
    const one = { entity_type: "contact", entity_id: "x", name: "x", content_type: "x" };
    for (const file of named) insert(tx, "record_files", { ...one, size_bytes: 1, file });
  });

  const sweeping = sweepFiles(account);
  while (strays.every((id) => hasFile(account, id))) await setImmediate();
  copyWithin(account.path, account.path + SNAPSHOT_END);
  account.write((tx) => tx.run("DELETE FROM record_files"));
  await sweeping;
  expect(named.filter((id) => !hasFile(account, id))).toEqual([]);
  expect(strays.filter((id) => hasFile(account, id))).toEqual([]);
});

test("a backup contains the files, and restores them into another account too", async () => {
  const { client, signUp, bytes } = await start();
  const id = await contact(client);
  const large = Buffer.concat([PAPER, Buffer.alloc(500_000, "x")]);
  const { body } = await attach(client, id, large, { thumb_b64: text(PREVIEW) });
  const { body: data } = await client.call<{ tables: Record<string, object[]> }>(
    "GET",
    "/backup/export",
  );
  const restore = (to: Client, more: object) =>
    to.call<RestoreReply>("POST", "/backup/restore", { data, mode: "merge", ...more });

  const path = `/record-files/${body.file.id}/download`;
  await client.call("DELETE", `/record-files/${body.file.id}`);
  await restore(client, { mode: "replace", password: "correct horse" });
  expect(await bytes(path)).toEqual([200, "application/pdf", large]);

  const other = await signUp();
  rmSync(`${client.account.path}-files`, { recursive: true });
  const { missing } = (await client.call<{ missing: object }>("GET", "/backup/export")).body;
  expect(missing).toEqual({ stored_files: 2 });

  const pieces = data.tables.stored_files ?? [];
  const unreadable = { id: "../../x", data: "" };
  for (const stored_files of [pieces.slice(1), pieces.slice(0, 1), [...pieces, unreadable]]) {
    const damaged = { data: { ...data, tables: { ...data.tables, stored_files } } };
    expect((await restore(other, damaged)).body).toMatchObject({ error: "INVALID_BODY" });
    expect(onDisk(other)).toEqual([]);
  }
  expect((await restore(other, {})).body).toMatchObject({ failed: 0 });
  expect(await bytes(path, other)).toEqual([200, "application/pdf", large]);

  const folder = `${other.account.path}-files`;
  await other.call("POST", "/me/delete-account", { password: "correct horse", confirm: "DELETE" });
  expect(existsSync(folder)).toBe(false);
});

test.each([
  ["\x89PNG\r\n\x1a\n", "text/html", "image/png"],
  ["RIFF....WEBPVP8 ", "", "image/webp"],
  ["....ftypqt  ", "video/mp4", "video/quicktime"],
  ["....ftypisom", "", "video/mp4"],
  ["....ftypheic", "image/jpeg", "image/heic"],
  ["<script>", "image/png", "application/octet-stream"],
  ["a,b", "text/csv; charset=utf-8", "text/csv"],
  ["a,b", "text/csv\r\nset-cookie: x", "application/octet-stream"],
])("the bytes say what a file is: %j", (content, claimed, type) => {
  expect(contentType(Buffer.from(content, "latin1"), claimed)).toBe(type);
});

test("if two people rename a file, the second one is told", async () => {
  const { client } = await start();
  const { file } = (await attach(client, await contact(client))).body;
  const rename = (name: string, before: string) =>
    client.call("PATCH", `/record-files/${file.id}`, { name, before: { name: before } });
  expect((await rename("Kitchen", file.name)).status).toBe(200);
  expect((await rename("Hall", file.name)).body).toMatchObject({ present: { name: "Kitchen" } });
  expect((await rename("Hall", "Kitchen")).status).toBe(200);
});
