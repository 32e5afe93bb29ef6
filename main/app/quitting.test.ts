import { readdirSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { longWork, runningWork } from "../account/long-work.ts";
import { signInAs } from "../account/testing.ts";
import { cancelQuitting, mayQuit } from "./quitting.ts";
import { newDataDir, signedUpPage, startProgram } from "./testing.ts";

/** Starts an import that can't finish before the returned function is called, because the account's database is locked. */
async function importPeople(page: Page, dataDir: string): Promise<() => void> {
  const accounts = join(dataDir, "service/accounts");
  const account = readdirSync(accounts).find((name) => name.endsWith(".db")) ?? "";
  const other = new DatabaseSync(join(accounts, account), { timeout: 60_000 });
  other.exec("BEGIN IMMEDIATE");
  await page.evaluate(`{
    const bytes = new TextEncoder().encode("Name,Email\\nBen,ben@example.com");
    // Don't wait for its end.
    void api.import.fileBuffer(bytes, "people.csv", { 0: "Name", 1: "Email" }).catch(() => {});
  }`);
  const store = new DatabaseSync(join(dataDir, "crm.db"), { readOnly: true, timeout: 60_000 });
  const marks = store.prepare("SELECT key FROM settings WHERE key LIKE 'session_work:%'");
  await expect.poll(() => marks.all()).toHaveLength(1);
  store.close();
  return () => other.close();
}

test("quitting waits for an import, and after a crash the user sees what was interrupted", async () => {
  const dataDir = newDataDir();
  const first = startProgram(dataDir);
  let page = await signedUpPage(first);
  let unlock = await importPeople(page, dataDir);
  first.process.kill("SIGTERM");
  await first.printed(/It is still importing people\.csv\./);
  unlock();
  expect(await first.ended).toBe(0);

  const second = startProgram(dataDir);
  page = await second.page();
  await page.getByRole("heading", { level: 1 }).waitFor();
  expect(await page.evaluate("api.contacts.count()")).toBe(1);
  expect(await page.getByText("Halvery ended").count()).toBe(0);
  unlock = await importPeople(page, dataDir);
  second.process.kill("SIGKILL");
  await second.ended;
  unlock();

  page = await startProgram(dataDir).page();
  await page.getByText("Halvery ended while it was still importing people.csv.").waitFor();
  await page.getByRole("button", { name: "OK" }).click();
  await expect.poll(() => page.evaluate("api.db.cutOffWork()")).toEqual([]);
});

test("quitting a second time doesn't wait, and opening Halvery again cancels quitting", async () => {
  signInAs("anna");
  const show = vi.fn();
  const shell = { notifications: { supported: true, show } };
  expect(await mayQuit(shell)).toBe(true);
  const { promise, resolve } = Promise.withResolvers<void>();
  const work = longWork("importing people.csv", () => promise);
  await expect.poll(() => runningWork().length).toBe(1);

  const first = mayQuit(shell);
  expect(show.mock.calls).toMatchObject([
    [{ body: expect.stringContaining("still importing people.csv") }],
  ]);
  cancelQuitting();
  expect(await first).toBe(false);

  const again = mayQuit(shell);
  expect(await mayQuit(shell)).toBe(false);
  expect(await again).toBe(true);
  resolve();
  await work;
  expect(await mayQuit(shell)).toBe(true);
});

test("neither closing the window nor quitting ends a call", async () => {
  const program = startProgram(newDataDir());
  const page = await program.page();
  await page.getByText("Sign in").first().waitFor();
  // With this listener, Playwright doesn't answer the dialog, so that the program does.
  page.on("dialog", () => {});
  await page.evaluate("api.notify.inCall('Ada Reyes')");
  await page.close({ runBeforeUnload: true });
  program.process.kill("SIGTERM");
  await program.printed(/It is still in a call with Ada Reyes\./);
  // The page may close before the reply arrives.
  page.evaluate("api.notify.inCall(null)").catch(() => {});
  expect(await program.ended).toBe(0);
});
