/**
 * The address of the account service. If none is configured, the program starts its own service, restarts it after a
 * crash, and ends it together with itself.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as pause } from "node:timers/promises";

const sourceEntry = () => join(import.meta.dirname, "../../service/index.ts");
const PAUSES_BEFORE_RESTART = [0, 250, 1000, 5000];
const RESTART_TIMEOUT_MS = 10_000;
/** Enough for the last messages, but shorter than `SHUTDOWN_TIMEOUT_MS`. */
const STOP_TIMEOUT_MS = 8_000;

/** By this secret, our own service recognises the program. */
const programKey = randomBytes(32).toString("base64url");

let address: Promise<string> | undefined;
let ownFolder: string | undefined;
let child: ChildProcess | undefined;
/** The process that was ended on purpose. Its "close" event may arrive after the next start. */
let stoppedChild: ChildProcess | undefined;
let downSince: number | undefined;

/** Returns the address without a slash at the end. */
export function serviceAddress(): Promise<string> {
  const configured = configuredService();
  if (configured) return Promise.resolve(configured);
  if (!address) return Promise.reject(new Error("The account service has not been started."));
  return downSince === undefined ? address : Promise.race([address, rejectAfterTimeout()]);
}

async function rejectAfterTimeout(): Promise<never> {
  await pause(RESTART_TIMEOUT_MS, undefined, { ref: false });
  throw new TypeError("fetch failed", { cause: { code: "ECONNREFUSED" } });
}

/** Other services must not get the key. */
export const keyForService = (): string | undefined =>
  configuredService() ? undefined : programKey;

/** May be set without "http://". */
export function configuredService(): string | undefined {
  const address = process.env.HV_WORKER_API_URL?.replace(/\/+$/, "");
  return address && !address.includes("://") ? `http://${address}` : address;
}

/** Warns whoever sets up the program, because the window doesn't show this address. */
async function warnIfUnreachable(configured: string): Promise<void> {
  const reply = await fetch(configured).catch(() => null);
  if (!reply) console.log(`No account service answers at ${configured} (HV_WORKER_API_URL).`);
}

/** Undefined if another service is configured. */
export const ownServiceFolder = (): string | undefined => ownFolder;

export function isRestarting(): boolean {
  if (process.env.HV_WORKER_API_URL || !address) return false;
  return Date.now() - (downSince ?? Date.now()) < RESTART_TIMEOUT_MS;
}

/** Returns the address, and rejects if the service can't start. `entry` returns its file, for each restart again. */
export function startAccountService(dataFolder: string, entry = sourceEntry): Promise<string> {
  const configured = configuredService();
  if (configured) warnIfUnreachable(configured);
  if (configured || address) return serviceAddress();
  const started = launch(dataFolder, entry);
  ownFolder = dataFolder;
  address = started;
  started.catch(() => {
    if (address === started) address = undefined;
  });
  return started;
}

/** Kills the service if it needs more than eight seconds to finish. */
export async function stopAccountService(): Promise<void> {
  address = undefined;
  const running = child;
  if (!running) return;
  stoppedChild = running;
  const ended = new Promise((resolve) => running.once("exit", resolve));
  running.stdin?.end();
  const killTimer = setTimeout(() => running.kill("SIGKILL"), STOP_TIMEOUT_MS);
  await ended;
  clearTimeout(killTimer);
}

// The service usually ends by itself when this program does, but not while it is busy.
process.on("exit", () => child?.kill("SIGKILL"));

/** Limits the memory for new objects. Otherwise Node keeps 40 MB more after a long list. */
const SMALL_HEAP_FLAG = "--max-semi-space-size=8";

/** Returns the address when the service listens, and restarts it whenever it ends later. */
function launch(dataFolder: string, entry: () => string): Promise<string> {
  return new Promise((resolve, reject) => {
    const started = spawn(process.execPath, [SMALL_HEAP_FLAG, "--enable-source-maps", entry()], {
      // The service ends when its standard input closes, which also happens if this program is killed.
      env: {
        ...process.env,
        HALVERY_SERVICE_DATA: dataFolder,
        HALVERY_SERVICE_CHILD: "1",
        HALVERY_PROGRAM_KEY: programKey,
      },
      stdio: "pipe",
      windowsHide: true,
      // Otherwise the service would end when the terminal is closed.
      detached: process.platform !== "win32",
    });
    child = started;
    let listening = false;

    createInterface(started.stdout).on("line", (line) => {
      const port = /^\{"port":(\d+)\}$/.exec(line)?.[1];
      if (!port) return console.log(line);
      listening = true;
      downSince = undefined;
      resolve(`http://127.0.0.1:${port}`);
    });
    let lastError: string | undefined;
    createInterface(started.stderr).on("line", (line) => {
      console.error(line);
      lastError = /^\[service\] (.+)/.exec(line)?.[1] ?? lastError;
    });
    started.on("error", reject);
    started.on("close", (code, signal) => {
      if (child === started) child = undefined;
      const reason = `The account service ended (${signal ?? `code ${code}`}).`;
      if (!listening) return reject(new Error(lastError ?? `${reason} It could not start.`));
      if (!address || stoppedChild === started) return;
      console.error(`[account] ${reason} Starting it again.`);
      downSince = Date.now();
      // Requests wait for the restart, because another program could take the port and would get the user's session.
      address = restart(dataFolder, entry);
      address.catch(() => {});
    });
  });
}

/** The address stays the same unless another program has taken the port. */
async function restart(dataFolder: string, entry: () => string): Promise<string> {
  for (let tries = 0; address; tries++) {
    await pause(PAUSES_BEFORE_RESTART[tries] ?? PAUSES_BEFORE_RESTART.at(-1));
    if (!address) break;
    try {
      return await launch(dataFolder, entry);
    } catch (error) {
      console.error("[account]", error);
    }
  }
  throw new Error("The account service has been stopped.");
}
