import { expect, test, vi } from "vitest";
import { longWork, runningWork } from "../account/long-work.ts";
import { signInAs } from "../account/testing.ts";
import { cancelQuitting, mayQuit } from "./quitting.ts";
import { newDataDir, startProgram } from "./testing.ts";

/** Returns code for the page. It starts to import so many contacts, and waits until the first ones are stored. */
const importing = (count: number) => `
  const rows = Array.from({ length: ${count} }, (_, i) => "P" + i + ",p" + i + "@example.com");
  const bytes = new TextEncoder().encode(["Name,Email", ...rows].join("\\n"));
  api.import.fileBuffer(bytes, "people.csv", { 0: "Name", 1: "Email" }, "list", 0, [], null).catch(() => {});
  while ((await api.contacts.count()) === 0) await new Promise((later) => setTimeout(later, 20));
`;
const inPage = (code: string) => `(async () => { ${code} })()`;

test("quitting waits for an import, and after a crash the user sees what was interrupted", async () => {
  const dataDir = newDataDir();
  const first = startProgram(dataDir);
  let page = await first.page();
  await page.getByText("Sign in").first().waitFor();
  await page.evaluate(
    inPage(`
      await api.auth.signUp("anna@example.com", "correct horse", "Anna");
      await api.onboarding.complete();
      ${importing(10_000)}
    `),
  );
  first.process.kill("SIGTERM");
  await first.printed(/It is still importing people\.csv\./);
  expect(await first.ended).toBe(0);

  const second = startProgram(dataDir);
  page = await second.page();
  await page.getByRole("heading", { level: 1 }).waitFor();
  expect(await page.evaluate("api.contacts.count()")).toBe(10_000);
  expect(await page.getByText("Halvery ended").count()).toBe(0);
  const all = "(await api.contacts.list()).map(({ id }) => id)";
  await page.evaluate(inPage(`await api.contacts.bulkDelete(${all}); ${importing(10_000)}`));
  second.process.kill("SIGKILL");
  await second.ended;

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
