import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { workerFunctions } from "./testing.ts";
import { startWorkers } from "./workers.ts";

const LIST = join(import.meta.dirname, "testing.ts");
const DENIED = { message: expect.stringContaining("restricted") };
const ana = { id: "ana" };
const ben = { id: "ben" };

function testWorkers() {
  const shop = startWorkers<typeof workerFunctions>(LIST);
  onTestFinished(shop.close);
  return shop;
}

test("input and output keep their types, and the process is reused", async () => {
  const { run } = testWorkers();
  const input = { bytes: new Uint8Array([1, 2]), at: new Date(5) };
  const first = await run(ana, "echo", input);
  expect(first).toEqual({ ...input, pid: expect.any(Number) });
  expect(await run(ben, "echo", input)).toEqual(first);
});

test.each([
  ["refuse", 3, { code: "STORAGE_FULL", message: "No room.", details: { rows: 3 } }],
  ["fail", "{", { name: "SyntaxError" }],
  ["hang", null, { code: "STOPPED" }],
  ["grow", null, { code: "STOPPED" }],
  ["end", null, { code: "STOPPED" }],
  // These would let an uploaded file read, write or send data.
  ["read", "/etc/hostname", DENIED],
  ["write", join(import.meta.dirname, "written"), DENIED],
  ["call", "http://127.0.0.1:8080", { cause: DENIED }],
] as const)('the function "%s" fails alone, and others continue', async (name, input, failure) => {
  const { run } = testWorkers();
  const failed = expect(run(ana, name, input as never)).rejects.toMatchObject(failure);
  await run(ben, "wait", 1);
  await failed;
  await run(ana, "wait", 1);
});

test("a cancelled call doesn't wait for its turn", async () => {
  const { run } = testWorkers();
  const leaving = new AbortController();
  const all = Array.from({ length: 8 }, () => run(ana, "wait", 50));
  const left = run(ana, "wait", 50, leaving.signal);
  leaving.abort();
  await expect(left).rejects.toThrow("aborted");
  await Promise.all(all);
});

test("a hanging process ends when its service is killed", async () => {
  const shop = JSON.stringify(join(import.meta.dirname, "workers.ts"));
  const program = `
    import { startWorkers } from ${shop};
    const { run } = startWorkers(${JSON.stringify(LIST)});
    console.log((await run({ id: "ana" }, "echo", {})).pid);
    run({ id: "ana" }, "endless", null);`;
  const service = spawn(process.execPath, ["--input-type=module-typescript", "-e", program], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const [pid] = await once(service.stdout, "data");
  const isRunning = () => {
    try {
      return process.kill(Number(pid), 0);
    } catch {
      return false;
    }
  };
  expect(isRunning()).toBe(true);
  service.kill("SIGKILL");
  await expect.poll(isRunning).toBe(false);
});
