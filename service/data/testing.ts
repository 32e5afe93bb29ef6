/** An account with a few records, and functions to back it up and restore it. */
import { readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";
import type { Backup, RestoreReply } from "../../domain/api/data.ts";
import type { Account } from "../core/store/account.ts";
import { copyDatabase } from "../core/store/copies.ts";
import { type Client, type TestService, testService } from "../testing.ts";

/** The password of all test accounts. */
export const password = "correct horse";

export const backupOf = async (client: Client) =>
  (await client.call<Backup>("GET", "/backup/export")).body;

export const restore = (client: Client, body: object) =>
  client.call<RestoreReply & { error?: string; message?: string }>("POST", "/backup/restore", body);

export const names = ({ account }: Client) =>
  account
    .all<{ v: string }>("SELECT first_name AS v FROM contacts WHERE deleted_at IS NULL ORDER BY 1")
    .map(({ v }) => v);

export async function accountWithRecords(options = {}) {
  const tests = testService(options);
  const client = await tests.signUp();
  const { body } = await client.call<{ contact: { id: string } }>("POST", "/contacts", {
    first_name: "Ada",
    phone: "+14155550100",
  });
  await client.call("POST", "/deals", { title: "Roof", contact_id: body.contact.id });
  return { tests, client, ada: body.contact.id };
}

/** Copies the account's file, and returns a function that puts the copy in its place. */
export async function copyOf(on: TestService, { path }: Account): Promise<() => void> {
  await copyDatabase(path, `${path}-monday`);
  return () => {
    on.service.close();
    for (const end of ["-wal", "-shm"]) rmSync(path + end, { force: true });
    renameSync(`${path}-monday`, path);
    on.restart();
  };
}

/** Damages the page of the table that contains this text. Pages of indexes contain it, too, and stay intact. */
export function damagePage(
  path: string,
  table: string,
  text: string,
  damage: (page: Buffer) => void,
): void {
  const db = new DatabaseSync(path);
  const ofTable = "SELECT pgoffset, pgsize FROM dbstat WHERE name = ? AND pagetype = 'leaf'";
  const pages = db.prepare(ofTable).all(table) as { pgoffset: number; pgsize: number }[];
  db.close();
  const content = readFileSync(path);
  const page = pages.find(({ pgoffset, pgsize }) =>
    content.subarray(pgoffset, pgoffset + pgsize).includes(text),
  );
  if (!page) throw new Error(`No page of ${table} has "${text}".`);
  damage(content.subarray(page.pgoffset));
  writeFileSync(path, content);
}
