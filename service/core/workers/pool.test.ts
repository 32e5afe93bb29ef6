import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { type Pool, startPool } from "./pool.ts";

interface Task {
  account: string;
  name: string;
}

/** Two worker processes whose tasks run until `finish` ends them. */
function crew() {
  const underWay = new Map<string, () => void>();
  const ended: string[] = [];
  const { send, drop }: Pool<Task> = startPool({
    startWorker(done) {
      const child = new EventEmitter();
      const kill = () => child.emit("close");
      return {
        process: Object.assign(child, { kill, pid: 0 }) as EventEmitter as ChildProcess,
        begin: ({ name }) => void underWay.set(name, done),
        dismiss() {},
      };
    },
    fail({ name }, { code }) {
      underWay.delete(name);
      ended.push(`${name}${code === "RATE_LIMITED" ? " made room" : ""}`);
    },
    stoppedMessage: "It ended.",
    maxWorkers: 2,
    maxPerAccount: 2,
    guaranteedMs: 3_000,
    idleMs: 60_000,
  });
  return {
    ended,
    drop,
    send(...names: string[]) {
      const tasks = names.map((name) => ({ account: name.replace(/\d/, ""), name }));
      tasks.forEach(send);
      return tasks;
    },
    finish(name: string) {
      const done = underWay.get(name);
      underWay.delete(name);
      done?.();
    },
    underWay: () => [...underWay.keys()].join(" "),
  };
}

test("accounts take turns, no matter how much one of them sends", () => {
  const { send, finish, underWay } = crew();
  send("ana1", "ana2", "ana3", "ana4", "ben1", "ben2", "cleo1");
  expect(underWay()).toBe("ana1 ana2");
  finish("ana1");
  expect(underWay()).toBe("ana2 ben1");
  finish("ana2");
  expect(underWay()).toBe("ben1 cleo1");
  finish("ben1");
  expect(underWay()).toBe("cleo1 ana3");
});

test("a long task is stopped for an account without running tasks, but not for others", () => {
  vi.useFakeTimers();
  const { send, ended, underWay } = crew();
  send("ana1", "ana2", "ana3");
  vi.advanceTimersByTime(10_000);
  expect(underWay()).toBe("ana1 ana2");
  send("ben1");
  expect(underWay()).toBe("ana2 ben1");
  send("cleo1", "dan1");
  expect(underWay()).toBe("ben1 cleo1");
  vi.advanceTimersByTime(2_000);
  expect(underWay()).toBe("ben1 cleo1");
  vi.advanceTimersByTime(1_000);
  expect(underWay()).toBe("dan1 ana3");
  expect(ended).toEqual(["ana1", "ana2", "ben1", "cleo1"].map((name) => `${name} made room`));
});

test("a dropped task doesn't start, or is stopped soon", () => {
  vi.useFakeTimers();
  const { send, drop, ended, underWay } = crew();
  const [first, , third] = send("ana1", "ana2", "ana3", "ana4");
  if (first) drop(first);
  if (third) drop(third);
  expect(underWay()).toBe("ana1 ana2");
  vi.advanceTimersByTime(1_000);
  expect(ended).toEqual(["ana1"]);
  expect(underWay()).toBe("ana2 ana4");
});
