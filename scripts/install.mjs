// Installs the packages, with any Node from 20 on. They are moved to their final folder only when they are complete, so
// that an interrupted installation never counts, and a running program keeps its packages until then.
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
/** The Node from the packages, which runs everything else. */
export const NODE = join(PACKAGES, "node/bin", process.platform === "win32" ? "node.exe" : "node");
/** This file exists while a process installs. The process updates it every second. */
const LOCK_FILE = join(DIST, "installing");
const STALE_MS = 20_000;
const OFFLINE =
  /\b(EAI_AGAIN|ENOTFOUND|ECONNREFUSED|ECONNRESET|ENETUNREACH|EHOSTUNREACH|ETIMEDOUT|ERR_SOCKET_TIMEOUT|FETCH_ERROR)\b/;

/** `all` includes the packages that only developers need. */
export function isInstalled(all = false) {
  const mark = readIfThere(join(PACKAGES, ".installed"));
  return mark === versionMark(true) || (!all && mark === versionMark(false));
}

/** Rejects with a message for the user. */
export async function install(all = false) {
  try {
    if (!isInstalled(all)) {
      mkdirSync(DIST, { recursive: true });
      await withLock(async () => {
        if (!isInstalled(all)) await installPackages(all);
      });
    }
  } catch (error) {
    throw new Error(explain(error));
  }
  // npm runs no scripts of packages here, but this package downloads Node with a script.
  if (!existsSync(NODE)) {
    throw new Error("Node.js 26 is missing. Type: npm rebuild node --ignore-scripts=false");
  }
}

async function installPackages(all) {
  console.log("Installing packages. This takes a minute or two…");
  removeUnfinished();
  // The folder gets a new name, because an npm that is still running may write to the earlier one.
  const folder = mkdtempSync(join(DIST, "packages-"));
  try {
    for (const name of ["package.json", "package-lock.json", ".npmrc"]) {
      if (existsSync(join(ROOT, name))) copyFileSync(join(ROOT, name), join(folder, name));
    }
    // Checks the network first, because npm would otherwise try for minutes.
    const reached = await npm(folder, "ping", "--fetch-retries=0", "--fetch-timeout=15000");
    if (OFFLINE.test(reached.complaint)) throw reached;
    const done = await npm(folder, "ci", all ? "--include=dev" : "--omit=dev");
    if (done.code !== 0) throw done;
    writeFileSync(join(folder, "node_modules/.installed"), versionMark(all));
    // Otherwise a power cut could leave empty files in the final folder.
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
      // An npm is still writing there. The next installation removes the rest.
    }
  }
}

/** Only one process installs, and the others wait. If it was killed, they continue after `STALE_MS`. */
async function withLock(work) {
  for (let waits = false; !takeLock(); waits = true) {
    if (!waits) console.log("Another start is installing the packages. Waiting for it…");
    await pause(500);
  }
  const leave = () => rmSync(LOCK_FILE, { force: true });
  const beat = setInterval(() => utimesSync(LOCK_FILE, new Date(), new Date()), 1_000);
  process.once("exit", leave);
  try {
    await work();
  } finally {
    clearInterval(beat);
    process.off("exit", leave);
    leave();
  }
}

function takeLock() {
  try {
    writeFileSync(LOCK_FILE, "", { flag: "wx" });
    return true;
  } catch (error) {
    if (error.code !== "EEXIST") throw error;
    const age = Date.now() - (statSync(LOCK_FILE, { throwIfNoEntry: false })?.mtimeMs ?? 0);
    if (Math.abs(age) > STALE_MS) rmSync(LOCK_FILE, { force: true });
    return false;
  }
}

function npm(folder, ...args) {
  // npm is in the same folder as Node, which may be missing in the PATH of a desktop.
  const PATH = `${process.env.PATH ?? ""}${delimiter}${dirname(process.execPath)}`;
  const quiet = ["--no-audit", "--no-fund", "--loglevel=error"];
  return run("npm", [...args, ...quiet], folder, { ...process.env, PATH });
}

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
 * Tells the user how to solve a problem with installing or building.
 * @param {any} failure
 */
export function explain({ code, path, message, complaint }) {
  if (complaint !== undefined) {
    if (OFFLINE.test(complaint)) {
      return "Halvery has to fetch packages from the internet, and can't reach it. Connect this computer, and start again.";
    }
    if (/\bENOSPC\b/.test(complaint)) return DISK_FULL;
    return `${complaint.trim()}\nThe packages couldn't be installed.`;
  }
  if (code === "ENOSPC") return DISK_FULL;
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

const DISK_FULL = "The disk is full. Halvery's packages need 2 GB while they are installed.";

function versionMark(all) {
  const lock = readFileSync(join(ROOT, "package-lock.json"));
  return `${createHash("sha256").update(lock).digest("hex")}${all ? " with those for developers" : ""}`;
}

function readIfThere(file) {
  return existsSync(file) ? readFileSync(file, "utf8") : null;
}
