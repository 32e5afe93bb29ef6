import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { testService } from "../testing.ts";
import { type JobHandlers, nextDue, runDueJobs, schedule } from "./jobs.ts";

const MINUTE = 60_000;

/** An account whose only jobs are those of the test. */
async function account() {
  const service = testService();
  const { account } = await service.signUp();
  account.write((tx) => tx.run("DELETE FROM jobs"));
  const add = (kind: string, payload = {}) =>
    account.write((tx) => schedule(tx, { kind, key: "k", dueAt: tx.now, payload }));
  const run = (handlers: JobHandlers) => runDueJobs(account, handlers, () => false);
  return { ...service, account, add, run };
}

test("a failing job is tried again ever more rarely, and never lost", async () => {
  const { account: own, add, run, setTime } = await account();
  const tries: number[] = [];
  const send: JobHandlers = {
    send: {
      run(_account, _payload, job) {
        tries.push(job.tries);
        if (tries.length < 12) throw new Error("no network");
      },
    },
  };
  add("send");
  const waits: number[] = [];
  while (nextDue(own)) {
    const wait = Date.parse(nextDue(own) ?? "") - own.now().getTime();
    waits.push(wait / MINUTE);
    setTime(wait);
    await run(send);
  }
  expect(waits).toEqual([0, 1, 2, 4, 8, 16, 32, 64, 128, 256, 512, 1024]);
  expect(tries.at(-1)).toBe(12);
});

test("a job that is scheduled anew while it runs runs again", async () => {
  const { add, run } = await account();
  const seen: unknown[] = [];
  add("sync", { n: 1 });
  await run({
    sync: {
      async run(_account, payload) {
        if (seen.push(payload) < 3) add("sync", { n: seen.length + 1 });
      },
    },
  });
  expect(seen).toEqual([{ n: 1 }, { n: 2 }, { n: 3 }]);
});

test("what the service died in is repeated, unless it may have reached somebody", async () => {
  const { account: own, add, run, setTime } = await account();
  const done: string[] = [];
  const handlers: JobHandlers = {
    purge: { run: () => void done.push("purged") },
    text: {
      once: true,
      run: () => void done.push("sent"),
      interrupted: () => void done.push("perhaps sent"),
    },
  };
  add("purge");
  add("text");
  own.write((tx) => tx.run("UPDATE jobs SET state = 'running', tries = 1"));
  await run(handlers);
  setTime(MINUTE);
  await run(handlers);
  expect(done.sort()).toEqual(["perhaps sent", "purged"]);
  expect(nextDue(own)).toBeNull();
});

test("jobs run on time in accounts that nobody opens, whose files are closed in between", async () => {
  const service = testService();
  const { call, account } = await service.signUp();
  await call("POST", "/contacts", { first_name: "Ana" });
  const { id } = account;
  const path = join(service.service.dataDir, "accounts", `${id}.db`);
  const isOpen = () => existsSync(`${path}-wal`);
  const events = () => service.service.account(id).all("SELECT id FROM events").length;
  expect(events()).toBe(1);

  service.restart();
  await service.service.tick();
  expect(isOpen()).toBe(false);
  service.setTime(31 * 24 * 60 * MINUTE);
  await service.service.tick();
  expect(isOpen()).toBe(false);
  expect(events()).toBe(0);
});
