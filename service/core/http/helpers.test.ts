import { request } from "node:http";
import { setTimeout as pause } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { openFiles, testService } from "../../testing.ts";
import type { Account } from "../store/account.ts";
import { untilShortened } from "../store/journal.ts";

vi.mock("node:http", async (original) => {
  const http = await original<typeof import("node:http")>();
  return { ...http, request: vi.fn(http.request) };
});

const contacts = (first_name: string) => ({
  custom_name: "List",
  rows: [{ first_name, notes: "Long ".repeat(3_500) }],
  request_id: `import of ${first_name}`,
});

/** Makes the account so large that its requests run in a helper. */
async function fill(account: Account): Promise<void> {
  account.write((tx) => tx.run("INSERT INTO meta VALUES ('filler', zeroblob(17000000))"));
  await untilShortened(account.path);
}

test("endless uploads and downloads don't block other users' imports", async () => {
  const tests = testService({ ownComputer: false });
  const maya = await tests.signUp();
  for (let i = 0; i < 9; i++) {
    const { token, account } = await tests.signUp();
    await fill(account);
    const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
    const ask = (path: string, init = {}) =>
      tests.service.fetch(new Request(`http://service${path}`, { headers, ...init }));
    const body = new ReadableStream({ pull: () => pause(1_000_000, undefined, { ref: false }) });
    ask("/import/contacts", { method: "POST", body, duplex: "half" });
    const { status } = await ask("/backup/export");
    expect(status).toBe(200);
  }
  const reply = await maya.call("POST", "/import/contacts", contacts("Ana"));
  expect(reply).toMatchObject({ status: 200, body: { created: 1 } });
  expect(maya.account.all("SELECT first_name FROM contacts")).toEqual([{ first_name: "Ana" }]);
});

test("a backup is dropped if the user has disconnected before it began", async () => {
  const { signUp, service } = testService();
  const { token, account } = await signUp();
  await fill(account);
  const leaving = new AbortController();
  const init = { headers: { authorization: `Bearer ${token}` }, signal: leaving.signal };
  vi.mocked(request).mockImplementationOnce((...args: unknown[]) => {
    leaving.abort();
    return request(...(args as Parameters<typeof request>));
  });
  await service.fetch(new Request("http://service/backup/export", init));
  const asked = vi.mocked(request).mock.results.at(-1)?.value;
  await expect.poll(() => asked.destroyed).toBe(true);
  expect(asked.res?.complete).not.toBe(true);
});

test("a helper replies only to its service, and uses the service's clock", async () => {
  const { signUp } = testService();
  const { token, account, call } = await signUp();
  await fill(account);
  expect((await call("GET", "/backup/export")).status).toBe(200);
  const [address] = vi.mocked(request).mock.lastCall as unknown as [string];
  const headers = { authorization: `Bearer ${token}`, date: "2000-01-01T00:00:00Z" };
  expect((await fetch(address, { headers })).status).toBe(404);
});

const isLinux = process.platform === "linux";
test.runIf(isLinux)(
  "a cancelled import leaves no open file and doesn't count against the limit",
  async () => {
    const { signUp, service } = testService({ ownComputer: false });
    const { token, call } = await signUp();
    const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
    for (const after of [0, 1, 3, 10, 30, 100]) {
      const leaving = new AbortController();
      const body = JSON.stringify(contacts(`Given up after ${after}`));
      const init = { method: "POST", headers, body, signal: leaving.signal };
      const reply = service.fetch(new Request("http://service/import/contacts", init));
      await pause(after);
      leaving.abort();
      await reply;
    }
    await expect.poll(() => openFiles(service.dataDir).join()).not.toContain("passing-");
    expect((await call("POST", "/import/contacts", contacts("Ana"))).status).toBe(200);
  },
);
