/** Starts the real program, also with a large account. */
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Account } from "../../service/core/store/account.ts";
import { createService } from "../../service/create-service.ts";
import { addOneOfEach, fillAccount } from "./data.ts";
import type { Report } from "./watch.ts";

export interface Program {
  /** Returns the result of the script. */
  inPage<T>(script: string): Promise<T>;
  openHome(): Promise<void>;
  /** Returns what has happened in the main process since the last call. */
  report(): Promise<Report>;
  /** Of the main process and the account service, in megabytes. */
  memory(): number;
  /** In megabytes. */
  pageMemory(): Promise<number>;
  close(): Promise<void>;
}

export const EXAMPLE_USER = { email: "bench@example.test", password: "correct horse" };

export async function startLargeProgram(
  prepare: (dataDir: string) => unknown = prepareAccount,
): Promise<Program> {
  const folder = mkdtempSync(join(tmpdir(), "halvery-bench-"));
  await prepare(join(folder, "service"));
  const { started, page, close } = await startProgram(folder);
  while (!(await page.run("window.api !== undefined"))) await sleep(50);
  const signedIn = await page.run<{ ok: boolean; message?: string }>(
    `api.auth.signIn("${EXAMPLE_USER.email}", "${EXAMPLE_USER.password}")`,
  );
  if (!signedIn.ok) throw new Error(`The example user couldn't sign in: ${signedIn.message}`);

  return {
    inPage: page.run,
    async openHome() {
      await page.run("api.onboarding.complete()");
      await page.run("window.isFormer = true");
      await page.ask("Page.reload");
      const isHome = "!window.isFormer && document.querySelector('main h1') !== null";
      // A question that the reload overtakes has no answer.
      while (!(await page.run(isHome).catch(() => false))) await sleep(50);
    },
    async report() {
      started.send("report");
      const [report] = await once(started, "message");
      return report as Report;
    },
    memory: () => residentMegabytes(started.pid),
    async pageMemory() {
      await page.ask("HeapProfiler.collectGarbage");
      const { usedSize } = await page.ask<{ usedSize: number }>("Runtime.getHeapUsage");
      return usedSize / 1024 ** 2;
    },
    async close() {
      await close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
    },
  };
}

/** Ends the process together with this one. */
export function endWithProcess(child: ChildProcess): ChildProcess {
  const end = () => child.kill();
  process.once("exit", end);
  child.once("exit", () => process.off("exit", end));
  return child;
}

/** Starts the program like `npm start`, in a headless browser. */
export async function startProgram(folder: string) {
  const started = spawn(
    process.execPath,
    ["--import", join(import.meta.dirname, "watch.ts"), join(import.meta.dirname, "../start.ts")],
    {
      env: {
        ...process.env,
        HALVERY_DATA_DIR: folder,
        HALVERY_HEADLESS: "1",
        HALVERY_DEVTOOLS_PORT: "0",
        HALVERY_TEST_KEY: "bench",
        // The program starts its own service, even if this process has used another one before.
        HV_WORKER_API_URL: undefined,
      },
      stdio: ["ignore", "ignore", "inherit", "ipc"],
    },
  );
  endWithProcess(started);
  const page = await openPage(join(folder, "window"), started);
  return {
    started,
    page,
    async close() {
      page.close();
      started.kill();
      await once(started, "exit");
    },
  };
}

/** Connects to the page of a browser. Playwright would slow down long lists, because it listens to everything. */
export async function openPage(profile: string, program: ChildProcess) {
  const portFile = join(profile, "DevToolsActivePort");
  let address: string | undefined;
  while (!address) {
    if (program.exitCode !== null) throw new Error("It ended before there was a window.");
    await sleep(10);
    if (!existsSync(portFile)) continue;
    const [port] = readFileSync(portFile, "utf8").split("\n");
    const reply = await fetch(`http://127.0.0.1:${port}/json/list`).catch(() => undefined);
    const targets = ((await reply?.json()) ?? []) as Record<string, string>[];
    address = targets.find((target) => target.type === "page")?.webSocketDebuggerUrl;
  }
  const socket = new WebSocket(address);
  await once(socket, "open");
  let last = 0;
  async function ask<T>(method: string, params = {}): Promise<T> {
    const id = ++last;
    socket.send(JSON.stringify({ id, method, params }));
    for (;;) {
      const [event] = await once(socket, "message");
      const message = JSON.parse(event.data);
      if (message.id === id) return message.result;
    }
  }
  return {
    ask,
    async run<T>(expression: string): Promise<T> {
      const params = { expression, awaitPromise: true, returnByValue: true };
      const { result, exceptionDetails } = await ask<Evaluated<T>>("Runtime.evaluate", params);
      if (exceptionDetails) throw new Error(exceptionDetails.exception.description);
      return result.value;
    },
    close: () => socket.close(),
  };
}

interface Evaluated<T> {
  result: { value: T };
  exceptionDetails?: { exception: { description: string } };
}

/** `fillMore` adds records to those from `data.ts`. */
export async function prepareAccount(
  dataDir: string,
  fillMore?: (account: Account) => void,
): Promise<void> {
  const service = createService({ dataDir, ownComputer: true });
  const body = JSON.stringify(EXAMPLE_USER);
  const headers = { "content-type": "application/json" };
  const request = new Request("http://service/signup", { method: "POST", headers, body });
  const reply = await service.fetch(request);
  const { user, token } = (await reply.json()) as { user: { id: string }; token: string };
  fillAccount(service.account(user.id));
  await addOneOfEach(async (path, record) => {
    const body = JSON.stringify(record);
    const signedIn = { ...headers, authorization: `Bearer ${token}` };
    const added = await service.fetch(
      new Request(`http://service${path}`, { method: "POST", headers: signedIn, body }),
    );
    if (!added.ok) throw new Error(`POST ${path}: ${await added.text()}`);
  });
  fillMore?.(service.account(user.id));
  service.close();
}

/** Counts the main process and the account service that it has started. */
function residentMegabytes(main: number | undefined): number {
  const processes = execFileSync("ps", ["-A", "-o", "pid=,ppid=,rss=,args="], { encoding: "utf8" })
    .split("\n")
    .map((line) => line.trim().split(/\s+/));
  const counted = processes.filter(
    ([pid, parent, , ...args]) =>
      Number(pid) === main || (Number(parent) === main && args.join(" ").includes("service.mjs")),
  );
  return counted.reduce((sum, [, , kilobytes]) => sum + Number(kilobytes) / 1024, 0);
}
