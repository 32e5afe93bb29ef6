import { existsSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { MINUTE_MS } from "../../../domain/durations.ts";
import { lockDatabase, testService } from "../../testing.ts";
import { refuse } from "../refusal.ts";
import { recordChange } from "../store/change.ts";
import { openJobSlots } from "./job-slots.ts";
import { type JobHandlers, type JobToDo, nextDue, schedule, unschedule } from "./jobs.ts";
import { jobRunner } from "./runner.ts";

const SECOND_MS = 1_000;

/** Creates an account whose only jobs are those of the test. */
async function account(handlers: JobHandlers) {
  const tests = testService();
  const { account } = await tests.signUp();
  account.write((tx) => tx.run("DELETE FROM jobs"));
  const add = (kind: string, job: Partial<JobToDo> = {}) =>
    account.write((tx) => schedule(tx, { kind, key: "k", dueAt: tx.now, ...job }));
  /** Creates a new runner, as after a restart of the service. */
  const restart = () => {
    const runner = jobRunner(account, handlers, openJobSlots(), () => {});
    return { ...runner, start: () => runner.start(tests.service) };
  };
  const runner = restart();
  const run = () => {
    runner.start();
    return runner.idle();
  };
  return { setTime: tests.setTime, account, add, run, restart, ...runner };
}

test("a failing job is tried again after ever longer pauses, and never lost", async () => {
  const tries: number[] = [];
  const {
    account: own,
    add,
    run,
    setTime,
  } = await account({
    sync: {
      run({ job }) {
        tries.push(job.tries);
        if (tries.length < 12) throw new Error("no network");
      },
    },
  });
  add("sync");
  const waits: number[] = [];
  while (nextDue(own)) {
    const wait = Date.parse(nextDue(own) ?? "") - own.now().getTime();
    waits.push(wait / MINUTE_MS);
    setTime(wait);
    await run();
  }
  expect(waits).toEqual([0, 1, 2, 4, 8, 16, 32, 64, 128, 256, 512, 1024]);
  expect(tries.at(-1)).toBe(12);
});

test("a message that was sent while another process writes counts as sent", async () => {
  const told: string[] = [];
  const {
    account: own,
    add,
    run,
  } = await account({
    mail: {
      async run({ handOver }) {
        const lockForAMoment = async () => {
          const other = await lockDatabase(own);
          setTimeout(() => other.close(), 500);
        };
        await lockForAMoment();
        await handOver(lockForAMoment);
        return () => told.push("sent");
      },
      uncertain: () => told.push("may not have been sent"),
    },
  });
  add("mail");
  await run();
  await run();
  expect(told).toEqual(["sent"]);
});

test("while another process writes, due jobs wait without blocking other requests", async () => {
  const begun: string[] = [];
  const own = await account({
    send: { run: ({ job }) => void begun.push(job.key ?? "") },
  });
  await own.run();
  own.add("send");
  const other = await lockDatabase(own.account);
  // A write would wait for the other process, and block all requests meanwhile.
  const write = vi.spyOn(own.account, "write");
  own.start();
  expect(write).not.toHaveBeenCalled();
  other.close();
  await own.run();
  expect(begun).toEqual(["k"]);
});

test("other requests are served while hundreds of jobs are due at once", async () => {
  const { account: own, add, run, setTime } = await account({ note: { run: () => {} } });
  for (let i = 0; i < 200; i++) add("note", { key: `${i}` });
  let isDone = false;
  // While the journal is shortened, the file may be locked for a moment. Then some jobs only run a minute later.
  const runAll = async () => {
    while (nextDue(own)) {
      await run();
      setTime(MINUTE_MS);
    }
  };
  const running = runAll().finally(() => {
    isDone = true;
  });
  let turns = 0;
  for (; !isDone; turns++) await setImmediate();
  await running;
  expect(turns).toBeGreaterThan(20);
});

test("a job that is scheduled again while it runs starts again after it has ended", async () => {
  const seen: unknown[] = [];
  let running = 0;
  const { add, run } = await account({
    sync: {
      async run({ payload }) {
        expect(++running).toBe(1);
        if (seen.push(payload) < 3) add("sync", { payload: { n: seen.length + 1 } });
        await Promise.resolve();
        running--;
      },
    },
  });
  add("sync", { payload: { n: 1 } });
  await run();
  expect(seen).toEqual([{ n: 1 }, { n: 2 }, { n: 3 }]);
});

const noRoute = Object.assign(new Error("connect"), { syscall: "connect", code: "ECONNREFUSED" });
const never = new Promise<never>(() => {});

test.each([
  ["is accepted", async () => {}, ["sent"]],
  ["is refused", async () => Promise.reject(refuse("MAIL_NOT_SENT", "No.")), ["tried", "sent"]],
  [
    "finds no connection",
    async () => Promise.reject(new TypeError("fetch failed", { cause: noRoute })),
    ["tried", "sent"],
  ],
  [
    "is taken without a word",
    async () => Promise.reject(refuse("MAYBE_SENT", "No answer.")),
    ["perhaps"],
  ],
  ["gets no answer", async () => Promise.reject(new Error("socket hang up")), ["perhaps"]],
  ["is under way when the service dies", () => never, ["perhaps"]],
])("what %s reaches nobody twice", async (_, answer, expected) => {
  const told: string[] = [];
  const {
    add,
    start,
    restart,
    setTime,
    account: own,
  } = await account({
    text: {
      async run({ handOver, job }) {
        try {
          await handOver(job.tries === 1 ? answer : async () => {});
        } catch (error) {
          if (own.get("SELECT id FROM jobs WHERE state = 'running'")) told.push("tried");
          throw error;
        }
        return () => told.push("sent");
      },
      uncertain: () => told.push("perhaps"),
    },
  });
  add("text");
  start();
  await setImmediate();
  for (let i = 0; i < 3; i++) {
    setTime(MINUTE_MS);
    const runner = restart();
    runner.start();
    await runner.idle();
  }
  expect(told).toEqual(expected);
  expect(nextDue(own)).toBeNull();
});

test.each([
  ["a network", refuse("TWILIO_UNREACHABLE", "No network.", { unreached: "Twilio" })],
  ["room on the disk", Object.assign(new Error("write"), { code: "ENOSPC" })],
])(
  "without %s one job tries for all every few minutes, and then all run at once",
  async (_, error) => {
    let isOver = false;
    let asked = 0;
    const sent: string[] = [];
    const tests = await account({
      text: {
        async run({ job }) {
          asked++;
          if (!isOver) throw error;
          expect(job.tries).toBe(1);
          sent.push(job.key);
        },
      },
    });
    for (const key of ["a", "b", "c", "d", "e"]) tests.add("text", { key });
    await tests.run();
    asked = 0;
    for (let minute = 0; minute < 5 * 60; minute++) {
      tests.setTime(MINUTE_MS);
      await tests.run();
    }
    expect(asked).toBe(100);
    isOver = true;
    tests.setTime(3 * MINUTE_MS);
    await tests.run();
    expect(sent.sort()).toEqual(["a", "b", "c", "d", "e"]);
  },
);

test("what was cut off while the clock was ahead is settled once the clock is right", async () => {
  const told: string[] = [];
  const { add, start, restart, setTime } = await account({
    text: { run: ({ handOver }) => handOver(() => never), uncertain: () => told.push("unknown") },
    sync: { run: ({ job }) => (job.tries === 1 ? never : void told.push("synced")) },
  });
  setTime(1_000 * MINUTE_MS);
  for (const kind of ["text", "sync"]) add(kind);
  start();
  await setImmediate();
  setTime(-1_000 * MINUTE_MS);
  restart().start();
  expect(told).toEqual(["unknown"]);
  setTime(MINUTE_MS);
  const next = restart();
  next.start();
  await next.idle();
  expect(told).toEqual(["unknown", "synced"]);
});

test("jobs that were scheduled while the clock was ahead get the right time", async () => {
  const ran: string[] = [];
  const tests = await account({
    now: { run: () => void ran.push("now") },
    daily: {
      run: () => void ran.push("daily"),
      replan: (tx) => schedule(tx, { kind: "daily", key: "k", dueAt: "2027-03-02T08:00:00.000Z" }),
    },
    chosen: { run: () => void ran.push("chosen") },
  });
  const DAY = 24 * 60 * MINUTE_MS;
  tests.setTime(40 * DAY);
  await tests.run();
  tests.add("now");
  tests.add("daily", { dueAt: "2027-04-11T08:00:00.000Z" });
  tests.add("chosen", { dueAt: "2027-05-01T08:00:00.000Z" });
  tests.setTime(-40 * DAY);
  await tests.run();
  expect(ran).toEqual(["now"]);
  tests.setTime(DAY);
  await tests.run();
  expect(ran).toEqual(["now", "daily"]);
  expect(nextDue(tests.account)).toBe("2027-05-01T08:00:00.000Z");
});

test("accounts take turns, and one whose jobs never end leaves slots to others", async () => {
  const done: string[] = [];
  const room = openJobSlots(8);
  const worker = async (handlers: JobHandlers) => {
    const tests = await account(handlers);
    return {
      ...tests,
      runner: jobRunner(tests.account, handlers, room, () => {}),
      service: testService().service,
    };
  };
  const stuck = { run: () => never };
  const greedy = await worker({ one: stuck, two: stuck, three: stuck });
  for (const kind of ["one", "two", "three"]) {
    for (const key of ["a", "b", "c", "d"]) greedy.add(kind, { key });
  }
  greedy.runner.start(greedy.service);
  const modest = await worker({ text: { run: ({ job }) => void done.push(job.key) } });
  for (const key of ["a", "b", "c"]) modest.add("text", { key });
  modest.runner.start(modest.service);
  await expect.poll(() => done).toEqual(["a", "b", "c"]);
});

test("thousands of events in one account don't hold up the jobs of another", async () => {
  const tests = testService();
  const busy = (await tests.signUp("busy@shop.test")).account;
  const { account } = await tests.signUp("ana@shop.test");
  await tests.service.tick();
  busy.write((tx) => {
    for (let n = 0; n < 5_000; n++) {
      const payload = { name: "Roof" };
      recordChange(tx, {
        entity: "deal",
        id: `${n}`,
        action: "deleted",
        event: "deal.deleted",
        payload,
      });
    }
  });
  account.write((tx) => schedule(tx, { kind: "unknown", key: "", dueAt: tx.now }));

  const first = tests.service.startAllJobs();
  await tests.service.startAllJobs();
  expect(account.get("SELECT tries FROM jobs WHERE kind = 'unknown'")).toEqual({ tries: 1 });
  expect(busy.all("SELECT id FROM events").length).toBeGreaterThan(1_000);
  await first;
});

test("a job that a crash has interrupted before `handOver` runs again", async () => {
  let runs = 0;
  const { add, start, restart, setTime } = await account({
    purge: { run: () => (++runs === 1 ? never : undefined) },
  });
  add("purge");
  start();
  restart().start();
  setTime(MINUTE_MS);
  restart().start();
  expect(runs).toBe(2);
});

test("a slow job only holds up the jobs of its lane", async () => {
  const done: string[] = [];
  let finishSlow = () => {};
  const { add, start, idle } = await account({
    slow: { run: () => new Promise((resolve) => (finishSlow = resolve)) },
    sync: { run: ({ job }) => void done.push(job.key) },
  });
  add("slow", { lane: "mailbox 1" });
  add("sync", { key: "same mailbox", lane: "mailbox 1" });
  add("sync", { key: "other mailbox", lane: "mailbox 2" });
  add("sync", { key: "none" });
  start();
  await setImmediate();
  expect(done).toEqual(["other mailbox", "none"]);
  finishSlow();
  await idle();
  expect(done).toEqual(["other mailbox", "none", "same mailbox"]);
});

test("a bulk send keeps its pace, even after a pause, and other jobs run in between", async () => {
  let sent = 0;
  const others: number[] = [];
  const {
    account: own,
    add,
    run,
    setTime,
  } = await account({
    bulk: { perMinute: 120, run: () => void sent++ },
    other: { run: () => void others.push(sent) },
  });
  own.write((tx) => {
    for (let i = 0; i < 2_000; i++) schedule(tx, { kind: "bulk", key: `${i}`, dueAt: tx.now });
  });
  add("other");
  const minute = async () => {
    const before = sent;
    for (let second = 0; second < 60; second++) {
      setTime(SECOND_MS);
      await run();
    }
    return sent - before;
  };
  expect(await minute()).toBeOneOf([120, 121, 122]);
  expect(others[0]).toBeLessThan(5);
  setTime(60 * MINUTE_MS);
  expect(await minute()).toBeOneOf([120, 121, 122]);
  // Sending goes on if the clock was an hour ahead for a moment.
  setTime(-60 * MINUTE_MS);
  expect(await minute()).toBeOneOf([120, 121, 122]);
});

test("a job that is being sent can't be rescheduled or cancelled", async () => {
  const {
    account: own,
    add,
    start,
  } = await account({
    text: { run: ({ handOver }) => handOver(() => never), uncertain() {} },
  });
  const cancel = () => own.write((tx) => unschedule(tx, "text", "k"));
  add("text", { dueAt: "2027-04-01T09:00:00.000Z" });
  cancel();
  expect(nextDue(own)).toBeNull();
  add("text");
  start();
  await setImmediate();
  expect(cancel).toThrow("too late");
  expect(() => add("text")).toThrow("too late");
});

test("jobs run on time in accounts that nobody opens, and their files are closed in between", async () => {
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
  const due = nextDue(service.service.account(id)) ?? "";
  service.restart();
  await service.service.tick();
  service.setTime(due);
  await service.service.tick();
  expect(isOpen()).toBe(false);
  expect(nextDue(service.service.account(id))).not.toBe(due);
  expect(events()).toBe(0);
});
