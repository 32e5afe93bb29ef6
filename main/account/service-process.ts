/**
 * Where the account service is. When no other is configured, this computer runs its own: a process that is started
 * again when it dies, and ends when this program ends.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as pause } from "node:timers/promises";

const sources = () => join(import.meta.dirname, "../../service/index.ts");
const PAUSES_BEFORE_RESTART = [0, 250, 1000, 5000];
const PATIENCE = 10_000;
/** Longer than the service sends its last messages, and shorter than the program waits for its own end. */
const LAST_WORK = 8_000;

/** By it our own service tells this program from whoever else reaches its port. */
const programKey = randomBytes(32).toString("base64url");

let address: Promise<string> | undefined;
let ownFolder: string | undefined;
let child: ChildProcess | undefined;
/** Its output may close only when another one has been started. */
let stopped: ChildProcess | undefined;
let downSince: number | undefined;

/** The base address of the account service, without a slash at the end. */
export function serviceAddress(): Promise<string> {
  const configured = configuredService();
  if (configured) return Promise.resolve(configured);
  if (!address) return Promise.reject(new Error("The account service has not been started."));
  return downSince === undefined ? address : Promise.race([address, stillAway()]);
}

async function stillAway(): Promise<never> {
  await pause(PATIENCE, undefined, { ref: false });
  throw new TypeError("fetch failed", { cause: { code: "ECONNREFUSED" } });
}

/** For our own service alone. */
export const shownKey = (): string | undefined => (configuredService() ? undefined : programKey);

/** That of a company, which may have been typed without "http://". */
export function configuredService(): string | undefined {
  const given = process.env.HV_WORKER_API_URL?.replace(/\/+$/, "");
  return given && !given.includes("://") ? `http://${given}` : given;
}

/** For whoever sets up a desktop: the window can only say that it reaches no account. */
async function tellWhenAway(configured: string): Promise<void> {
  const reply = await fetch(configured).catch(() => null);
  if (!reply) console.log(`No account service answers at ${configured} (HV_WORKER_API_URL).`);
}

/** The data of the service on this computer; undefined when another one is configured. */
export const ownServiceFolder = (): string | undefined => ownFolder;

/** Whether a service that refuses connections is our own and about to be back. */
export function isRestarting(): boolean {
  if (process.env.HV_WORKER_API_URL || !address) return false;
  return Date.now() - (downSince ?? Date.now()) < PATIENCE;
}

/**
 * Starts the service with its data in the folder, unless another one is configured. Answers its address; rejects when
 * it can't start. `entry` names the file that starts it, each time anew.
 */
export function startAccountService(dataFolder: string, entry = sources): Promise<string> {
  const configured = configuredService();
  if (configured) tellWhenAway(configured);
  if (configured || address) return serviceAddress();
  const started = launch(dataFolder, entry);
  ownFolder = dataFolder;
  address = started;
  started.catch(() => {
    if (address === started) address = undefined;
  });
  return started;
}

/** Lets the service finish what it is doing, as long as that takes no more than eight seconds. */
export async function stopAccountService(): Promise<void> {
  address = undefined;
  const running = child;
  if (!running) return;
  stopped = running;
  const ended = new Promise((resolve) => running.once("exit", resolve));
  running.stdin?.end();
  const lastResort = setTimeout(() => running.kill("SIGKILL"), LAST_WORK);
  await ended;
  clearTimeout(lastResort);
}

// However this program comes to its end, a busy service would not notice.
process.on("exit", () => child?.kill("SIGKILL"));

/** Long lists are short-lived: with more room for new things, Node keeps 40 MB of it for good, and is no faster. */
const SMALL = "--max-semi-space-size=8";

/** Answers the address once the service listens, and watches over it from then on. */
function launch(dataFolder: string, entry: () => string): Promise<string> {
  return new Promise((resolve, reject) => {
    const started = spawn(process.execPath, [SMALL, "--enable-source-maps", entry()], {
      // It ends when its standard input closes, which happens however this program ends.
      env: {
        ...process.env,
        HALVERY_SERVICE_DATA: dataFolder,
        HALVERY_SERVICE_CHILD: "1",
        HALVERY_PROGRAM_KEY: programKey,
      },
      stdio: "pipe",
      windowsHide: true,
      // Or the end of the terminal would be its own.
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
    let complaint: string | undefined;
    createInterface(started.stderr).on("line", (line) => {
      console.error(line);
      complaint = /^\[service\] (.+)/.exec(line)?.[1] ?? complaint;
    });
    started.on("error", reject);
    started.on("close", (code, signal) => {
      if (child === started) child = undefined;
      const reason = `The account service ended (${signal ?? `code ${code}`}).`;
      if (!listening) return reject(new Error(complaint ?? `${reason} It could not start.`));
      if (!address || stopped === started) return;
      console.error(`[account] ${reason} Starting it again.`);
      downSince = Date.now();
      // Until then nobody is asked: at its port somebody else could listen, and would get the user's session.
      address = restart(dataFolder, entry);
      address.catch(() => {});
    });
  });
}

/** Answers the same address as before, unless another program has taken the port meanwhile. */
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
