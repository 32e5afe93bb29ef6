// Installs the packages, on any Node from 20 on. They take their place as a whole: what was cut off, as by an empty
// battery, never counts as installed, and a program that is open keeps its own until then.
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";

const ROOT = join(fileURLToPath(import.meta.url), "../..");
const PACKAGES = join(ROOT, "node_modules");
const DIST = join(ROOT, "dist");
/** The Node that the packages bring, and everything runs on. */
export const NODE = join(PACKAGES, "node/bin", process.platform === "win32" ? "node.exe" : "node");
/** Changed every second while somebody installs. */
const TURN = join(DIST, "installing");
const STALE = 20_000;
const OFFLINE =
  /\b(EAI_AGAIN|ENOTFOUND|ECONNREFUSED|ECONNRESET|ENETUNREACH|EHOSTUNREACH|ETIMEDOUT|ERR_SOCKET_TIMEOUT|FETCH_ERROR)\b/;

/** Whether the packages are there, with `all` also those that only developers need. */
export function isInstalled(all = false) {
  const mark = readIfThere(join(PACKAGES, ".installed"));
  return mark === markOf(true) || (!all && mark === markOf(false));
}

/** Rejects with a sentence for the user. */
export async function install(all = false) {
  try {
    if (!isInstalled(all)) {
      mkdirSync(DIST, { recursive: true });
      await inTurn(async () => {
        if (!isInstalled(all)) await installAnew(all);
      });
    }
  } catch (error) {
    throw new Error(explain(error));
  }
  // npm was told to run no scripts of packages, and this one fetches its program with one.
  if (!existsSync(NODE)) {
    throw new Error("Node.js 26 is missing. Type: npm rebuild node --ignore-scripts=false");
  }
}

async function installAnew(all) {
  console.log("Installing packages. This takes a minute or two…");
  removeUnfinished();
  // A name of its own: an npm that outlived its start may still write into the former one.
  const folder = mkdtempSync(join(DIST, "packages-"));
  try {
    for (const name of ["package.json", "package-lock.json", ".npmrc"]) {
      if (existsSync(join(ROOT, name))) copyFileSync(join(ROOT, name), join(folder, name));
    }
    // Without a network, npm would try for minutes.
    const reached = await npm(folder, "ping", "--fetch-retries=0", "--fetch-timeout=15000");
    if (OFFLINE.test(reached.complaint)) throw reached;
    const done = await npm(folder, "ci", all ? "--include=dev" : "--omit=dev");
    if (done.code !== 0) throw done;
    writeFileSync(join(folder, "node_modules/.installed"), markOf(all));
    // Else a power cut could leave empty files under their final names.
    await run("sync", process.platform === "linux" ? ["-f", folder] : [], folder).catch(() => {});
    if (existsSync(PACKAGES)) renameSync(PACKAGES, join(folder, "former"));
    renameSync(join(folder, "node_modules"), PACKAGES);
  } finally {
    removeUnfinished();
  }
}

function removeUnfinished() {
  for (const name of readdirSync(DIST).filter((name) => name.startsWith("packages-"))) {
    try {
      rmSync(join(DIST, name), { recursive: true, force: true });
    } catch {
      // Such an npm is still at it. The next time removes the rest.
    }
  }
}

/** One start installs, and others wait for it. One that was killed is waited for no longer than `STALE`. */
async function inTurn(work) {
  for (let waits = false; !take(); waits = true) {
    if (!waits) console.log("Another start is installing the packages. Waiting for it…");
    await pause(500);
  }
  const leave = () => rmSync(TURN, { force: true });
  const beat = setInterval(() => utimesSync(TURN, new Date(), new Date()), 1_000);
  process.once("exit", leave);
  try {
    await work();
  } finally {
    clearInterval(beat);
    process.off("exit", leave);
    leave();
  }
}

function take() {
  try {
    writeFileSync(TURN, "", { flag: "wx" });
    return true;
  } catch (error) {
    if (error.code !== "EEXIST") throw error;
    const age = Date.now() - (statSync(TURN, { throwIfNoEntry: false })?.mtimeMs ?? 0);
    if (Math.abs(age) > STALE) rmSync(TURN, { force: true });
    return false;
  }
}

function npm(folder, ...args) {
  // It lies beside the Node that runs this, also where a desktop's PATH lacks them.
  const PATH = `${process.env.PATH ?? ""}${delimiter}${dirname(process.execPath)}`;
  const quiet = ["--no-audit", "--no-fund", "--loglevel=error"];
  return run("npm", [...args, ...quiet], folder, { ...process.env, PATH });
}

/** Answers how it ended and what it complained of. */
function run(command, args, cwd, env = process.env) {
  return new Promise((resolve, reject) => {
    const shell = process.platform === "win32";
    const child = spawn(command, args, { cwd, env, shell, stdio: ["ignore", "ignore", "pipe"] });
    const end = () => {
      child.kill();
      process.exit(1);
    };
    const signals = ["SIGINT", "SIGTERM", "SIGHUP"];
    for (const signal of signals) process.once(signal, end);
    let complaint = "";
    child.stderr.setEncoding("utf8").on("data", (text) => {
      complaint += text;
    });
    child.on("error", reject).on("close", (code) => {
      for (const signal of signals) process.off(signal, end);
      resolve({ code, complaint });
    });
  });
}

/**
 * What the user can do about a failure to install or to build.
 * @param {any} failure
 */
export function explain({ code, path, message, complaint }) {
  if (complaint !== undefined) {
    if (OFFLINE.test(complaint)) {
      return "Halvery has to fetch packages from the internet, and can't reach it. Connect this computer, and start again.";
    }
    if (/\bENOSPC\b/.test(complaint)) return FULL;
    return `${complaint.trim()}\nThe packages couldn't be installed.`;
  }
  if (code === "ENOSPC") return FULL;
  if (code === "ENOENT" && path === "npm") {
    return "Halvery needs npm to install its packages. It comes along with Node.js: https://nodejs.org";
  }
  if (process.platform === "win32" && ["EBUSY", "EPERM"].includes(code)) {
    return "Halvery can't be brought up to date while it is open. Quit it, and start it again.";
  }
  if (["EACCES", "EPERM", "EROFS"].includes(code)) {
    return `Halvery can't write into its own folder, ${ROOT}. Copy it to where you may write, and start it there.`;
  }
  return message;
}

const FULL = "The disk is full. Halvery's packages need 2 GB while they are installed.";

function markOf(all) {
  const lock = readFileSync(join(ROOT, "package-lock.json"));
  return `${createHash("sha256").update(lock).digest("hex")}${all ? " with those for developers" : ""}`;
}

function readIfThere(file) {
  return existsSync(file) ? readFileSync(file, "utf8") : null;
}
