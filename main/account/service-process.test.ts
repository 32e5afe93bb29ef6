import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { jsonOf, requestService } from "./request.ts";
import { startAccountService, stopAccountService } from "./service-process.ts";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "halvery-process-"));
});
afterEach(async () => {
  await stopAccountService();
  rmSync(folder, { recursive: true, force: true });
});

const signIn = (email: string) =>
  requestService("/login", {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify({ email, password: "correct horse" }),
  });

/** Kills the process, and waits until it has ended. Until then it may still accept requests, which would be lost. */
async function killAndWait(pid: number): Promise<void> {
  process.kill(pid, "SIGKILL");
  for (;;) {
    await pause(5);
    try {
      process.kill(pid, 0);
    } catch {
      return;
    }
  }
}

test("a killed service starts again at the same port, and requests wait until then", async () => {
  const entry = join(folder, "entry.ts");
  const pid = join(folder, "pid");
  writeFileSync(
    entry,
    `import { writeFileSync } from "node:fs";
     writeFileSync(${JSON.stringify(pid)}, String(process.pid));
     await import(${JSON.stringify(join(import.meta.dirname, "../../service/index.ts"))});`,
  );
  const address = await startAccountService(folder, () => entry);
  for (let round = 0; round < 2; round++) {
    const reply = await signIn("a@b.test");
    expect([reply.status, jsonOf(reply)]).toMatchObject([401, { error: "INVALID_CREDENTIALS" }]);
    await killAndWait(Number(readFileSync(pid, "utf8")));
  }
  expect(await startAccountService(folder)).toBe(address);

  await stopAccountService();
  await expect(fetch(address)).rejects.toThrow("fetch failed");
});

test("another program that takes the port of a killed service gets no requests", async () => {
  const address = await startAccountService(folder);
  await killAndWait(Number(readFileSync(join(folder, "lock-holder"), "utf8").split(" ")[0]));
  const received: unknown[] = [];
  const other = createServer(({ url }, reply) => {
    received.push(url);
    reply.end("{}");
  });
  other.listen(Number(new URL(address).port), "127.0.0.1");
  await once(other, "listening");
  onTestFinished(() => void other.close());
  await pause(20);
  expect((await signIn("a@b.test")).status).toBe(401);
  expect(await startAccountService(folder)).not.toBe(address);
  expect(received).toEqual([]);
});

test("if the service can't start, the error says so, and the next start can succeed", async () => {
  const entry = join(folder, "broken.ts");
  writeFileSync(entry, "process.exit(3)");
  await expect(startAccountService(folder, () => entry)).rejects.toThrow("code 3");
  await expect(signIn("a@b.test")).rejects.toThrow("has not been started");
  expect(await startAccountService(folder)).toMatch(/^http:\/\/127\.0\.0\.1:\d+$/);
});

const BUSY_PROGRAM = `
  import { jsonOf, requestService } from "${import.meta.dirname}/request.ts";
  import { startAccountService, stopAccountService } from "${import.meta.dirname}/service-process.ts";
  await startAccountService(process.argv[2]);
  const post = (path, body, token) => requestService(path, {
    method: "POST",
    headers: { "content-type": "application/json", authorization: "Bearer " + token },
    body: JSON.stringify(body),
  });
  const { token } = jsonOf(await post("/signup", { email: "a@b.test", password: "correct horse" }));
  const numbers = JSON.stringify(Array.from({ length: 10_000 }, (_, i) => i));
  const sql = "SELECT count(*) FROM json_each(?1) a, json_each(?1) b, json_each(?1) c";
  post("/internal/desktop-sql", { sql, args: [numbers] }, token).catch(() => {});
  process.on("SIGTERM", () => stopAccountService().then(() => process.exit()));
  setTimeout(() => console.log("busy"), 500);`;

test.each(["SIGTERM", "SIGKILL"] as const)(
  "after %s, a service that runs an endless statement doesn't prevent the next start",
  async (signal) => {
    writeFileSync(join(folder, "program.ts"), BUSY_PROGRAM);
    const program = spawn(process.execPath, [join(folder, "program.ts"), folder]);
    await once(program.stdout, "data");
    const service = Number(readFileSync(join(folder, "lock-holder"), "utf8").split(" ")[0]);
    program.kill(signal);
    await once(program, "exit");
    if (signal === "SIGTERM") expect(() => process.kill(service, 0)).toThrow("ESRCH");
    expect(await startAccountService(folder)).toMatch(/^http/);
  },
);
