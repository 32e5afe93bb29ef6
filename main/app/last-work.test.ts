import { expect, test, vi } from "vitest";
import { longWork, workUnderWay } from "../account/long-work.ts";
import { signedInAs } from "../account/testing.ts";
import { callOffQuitting, mayQuit } from "./last-work.ts";
import { newDataDir, startProgram } from "./testing.ts";

const LIST = `Name,Email\n${Array.from({ length: 8_000 }, (_, i) => `P${i},p${i}@example.com`).join("\n")}`;

/** In the page: imports the list, and says so in its title as soon as a part of it is in. */
const importing = `
  const bytes = new TextEncoder().encode(${JSON.stringify(LIST)});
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
      ${importing}
    `),
  );
  first.process.kill("SIGTERM");
  await first.printed(/It is still importing people\.csv\./);
  expect(await first.ended).toBe(0);

  const second = startProgram(dataDir);
  page = await second.page();
  await page.getByRole("heading", { level: 1 }).waitFor();
  expect(await page.evaluate("api.contacts.count()")).toBe(8_000);
  expect(await page.getByText("Halvery ended").count()).toBe(0);
  const all = "(await api.contacts.list()).map(({ id }) => id)";
  await page.evaluate(inPage(`await api.contacts.bulkDelete(${all}); ${importing}`));
  second.process.kill("SIGKILL");
  await second.ended;

  page = await startProgram(dataDir).page();
  await page.getByText("Halvery ended while it was still importing people.csv.").waitFor();
  expect(await page.evaluate("api.db.takeCutOffWork()")).toEqual([]);
});

test("whoever quits once more doesn't wait, and opening Halvery again calls it off", async () => {
  signedInAs("anna");
  const show = vi.fn();
  const shell = { notifications: { supported: true, show } };
  expect(await mayQuit(shell)).toBe(true);
  const { promise, resolve } = Promise.withResolvers<void>();
  const work = longWork("importing people.csv", () => promise);
  await vi.waitUntil(() => workUnderWay().length > 0);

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
