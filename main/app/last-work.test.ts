import { expect, test, vi } from "vitest";
import { longWork, workUnderWay } from "../account/long-work.ts";
import { signedInAs } from "../account/testing.ts";
import { callOffQuitting, mayQuit } from "./last-work.ts";
import { newDataDir, startProgram } from "./testing.ts";

/** In the page: imports so many contacts, and goes on as soon as some of them are in. */
const importing = (count: number) => `
  const rows = Array.from({ length: ${count} }, (_, i) => "P" + i + ",p" + i + "@example.com");
  const bytes = new TextEncoder().encode(["Name,Email", ...rows].join("\\n"));
  api.import.fileBuffer(bytes, "people.csv", { 0: "Name", 1: "Email" }, "list", 0, [], null).catch(() => {});
  while ((await api.contacts.count()) === 0) await new Promise((later) => setTimeout(later, 20));
`;
const inPage = (code: string) => `(async () => { ${code} })()`;

test("quitting lets an import finish, and what a crash cut off is told once to its user", async () => {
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

test("whoever quits once more doesn't wait, and opening Halvery again calls it off", async () => {
  signedInAs("anna");
  const show = vi.fn();
  const shell = { notifications: { supported: true, show } };
  expect(await mayQuit(shell)).toBe(true);
  const { promise, resolve } = Promise.withResolvers<void>();
  const work = longWork("importing people.csv", () => promise);
  await expect.poll(() => workUnderWay().length).toBe(1);

  const first = mayQuit(shell);
  expect(show.mock.calls).toMatchObject([
    [{ body: expect.stringContaining("still importing people.csv") }],
  ]);
  callOffQuitting();
  expect(await first).toBe(false);

  const again = mayQuit(shell);
  expect(await mayQuit(shell)).toBe(false);
  expect(await again).toBe(true);
  resolve();
  await work;
  expect(await mayQuit(shell)).toBe(true);
});

test("neither closing the window nor quitting cuts a call off", async () => {
  const program = startProgram(newDataDir());
  const page = await program.page();
  await page.getByText("Sign in").first().waitFor();
  // Leaves the answer to the shell.
  page.on("dialog", () => {});
  await page.evaluate("api.notify.inCall('Ada Reyes')");
  await page.close({ runBeforeUnload: true });
  program.process.kill("SIGTERM");
  await program.printed(/It is still in a call with Ada Reyes\./);
  // The page ends with the program, perhaps before it can answer.
  page.evaluate("api.notify.inCall(null)").catch(() => {});
  expect(await program.ended).toBe(0);
});
