// Builds the page and the account service. Each state of the sources has its own folder, so that a running program
// keeps its files.

import { spawnSync } from "node:child_process";
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { DAY_MS } from "../domain/durations.ts";
import { explain } from "./install.mjs";

const ROOT = join(import.meta.dirname, "..");
const DIST = join(ROOT, "dist");
const PAGE_SOURCES = ["renderer", "bridge", "domain", "vite.config.ts", "package-lock.json"];
const SERVICE_SOURCES = ["service", "domain", "vite.service.ts", "package-lock.json"];
const BUILD_TIMEOUT_MS = 120_000;
/** The folders that this process has used first. */
const firstFolders = new Map<string, string>();
/**
 * Open locks that keep other processes from deleting these folders. The system releases them when this process ends.
 */
const locks = new Map<string, DatabaseSync>();

/**
 * Identifies the state of the sources. Reading all of them takes long, so it uses the folders that this process began
 * with.
 */
export function versionOfSources(): string {
  const page = firstFolders.get("production") ?? folderOf("production", PAGE_SOURCES);
  const service = firstFolders.get("service") ?? folderOf("service", SERVICE_SOURCES);
  return [page, service, versionOf(["main", "shell"])].join();
}

/** True if nothing has to be built before the start. */
export const isBuilt = (): boolean =>
  existsSync(folderOf("production", PAGE_SOURCES)) &&
  existsSync(folderOf("service", SERVICE_SOURCES));

/** Returns the folder of the page's files. The gallery is a page for tests and developers. */
export function builtPage(mode: "production" | "gallery" = "production"): string {
  return buildIfNeeded("the window's page", mode, PAGE_SOURCES, ["--mode", mode]);
}

/** Returns the file that starts the account service. */
export function builtService(): string {
  const args = ["--config", "vite.service.ts"];
  return join(
    buildIfNeeded("the account service", "service", SERVICE_SOURCES, args),
    "service.mjs",
  );
}

/** Builds first if a source has changed. */
function buildIfNeeded(what: string, name: string, sources: string[], args: string[]): string {
  const folder = folderOf(name, sources);
  if (!firstFolders.has(name)) firstFolders.set(name, folder);
  if (existsSync(folder)) return lockFolder(folder);
  try {
    mkdirSync(DIST, { recursive: true });
    accessSync(DIST, constants.W_OK);
  } catch (error) {
    throw new Error(explain(error));
  }
  // Several tests may start at the same time, and need only one build. The system releases the lock if a process is
  // killed.
  const turn = new DatabaseSync(join(DIST, `${name}.lock`), { timeout: BUILD_TIMEOUT_MS });
  try {
    turn.exec("BEGIN EXCLUSIVE");
    if (!existsSync(folder)) {
      console.log(`Building ${what}…`);
      if (!build(folder, args)) throw new Error(`Building ${what} failed.`);
      removeOldBuilds(name);
    }
    return lockFolder(folder);
  } finally {
    turn.close();
  }
}

const lockOf = (folder: string) => join(folder, "in-use");

function lockFolder(folder: string): string {
  // Builds of earlier versions have no such file.
  if (locks.has(folder) || !existsSync(lockOf(folder))) return folder;
  const lock = new DatabaseSync(lockOf(folder));
  // Several readers share this lock until the transaction ends.
  lock.exec("BEGIN; SELECT * FROM sqlite_schema");
  locks.set(folder, lock);
  return folder;
}

function isUsed(folder: string): boolean {
  const lock = new DatabaseSync(lockOf(folder));
  try {
    lock.exec("BEGIN EXCLUSIVE");
    return false;
  } catch {
    return true;
  } finally {
    lock.close();
  }
}

const folderOf = (name: string, sources: string[]) => join(DIST, `${name}-${versionOf(sources)}`);

function versionOf(sources: string[]): string {
  const changedAt = Math.max(...sources.map((source) => lastChange(join(ROOT, source))));
  return Math.round(changedAt).toString(36);
}

function lastChange(path: string): number {
  const stats = statSync(path);
  if (!stats.isDirectory()) return stats.mtimeMs;
  const inside = readdirSync(path).map((name) => lastChange(join(path, name)));
  return Math.max(stats.mtimeMs, ...inside);
}

function build(folder: string, args: string[]): boolean {
  const unfinished = `${folder}.unfinished`;
  const vite = join(ROOT, "node_modules/vite/bin/vite.js");
  const { status } = spawnSync(
    process.execPath,
    [vite, "build", ...args, "--bypass-lock", "--outDir", unfinished, "--logLevel", "error"],
    {
      cwd: ROOT,
      // Tests set another value, with which the page would be larger and slower, also for users.
      env: { ...process.env, NODE_ENV: "production" },
      stdio: "inherit",
    },
  );
  if (status !== 0) return false;
  // Other users of this computer may not be able to write here later.
  writeFileSync(lockOf(unfinished), "");
  renameSync(unfinished, folder);
  return true;
}

function removeOldBuilds(name: string): void {
  for (const entry of readdirSync(DIST)) {
    const former = join(DIST, entry);
    const isOld = entry.startsWith(`${name}-`) && Date.now() - statSync(former).mtimeMs > DAY_MS;
    if (isOld && !isUsed(former)) rmSync(former, { recursive: true });
  }
}
