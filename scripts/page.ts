// The page's built files, one folder for each state of its sources: a window that is open keeps the files it began with.
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";

const ROOT = join(import.meta.dirname, "..");
const DIST = join(ROOT, "dist");
const SOURCES = ["renderer", "bridge", "domain", "vite.config.ts", "package-lock.json"];
const DAY = 24 * 60 * 60_000;

/** Answers their folder; builds them first when a source has changed. The gallery is a page for tests and developers. */
export function builtPage(mode: "production" | "gallery" = "production"): string {
  const changedAt = Math.max(...SOURCES.map((source) => lastChange(join(ROOT, source))));
  const folder = join(DIST, `${mode}-${Math.round(changedAt).toString(36)}`);
  while (!existsSync(folder) && isBeingBuilt(folder)) pause(50);
  if (!existsSync(folder)) build(folder, mode);
  return folder;
}

function lastChange(path: string): number {
  const stats = statSync(path);
  if (!stats.isDirectory()) return stats.mtimeMs;
  const inside = readdirSync(path).map((name) => lastChange(join(path, name)));
  return Math.max(stats.mtimeMs, ...inside);
}

/** Tests start side by side, and one build will do for all. */
function isBeingBuilt(folder: string): boolean {
  if (!existsSync(DIST)) return false;
  return readdirSync(DIST).some((name) => {
    const [built, builder] = name.split(".");
    return folder === join(DIST, built ?? "") && isRunning(Number(builder));
  });
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

const pause = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);

function build(folder: string, mode: string): void {
  console.log("Building the window's page…");
  const unfinished = `${folder}.${process.pid}`;
  mkdirSync(unfinished, { recursive: true });
  const vite = join(ROOT, "node_modules/vite/bin/vite.js");
  const args = [vite, "build", "--mode", mode, "--bypass-lock", "--outDir", unfinished];
  const { status } = spawnSync(process.execPath, [...args, "--logLevel", "error"], {
    cwd: ROOT,
    stdio: "inherit",
  });
  if (status !== 0) throw new Error("The window's page could not be built.");
  try {
    renameSync(unfinished, folder);
  } catch (error) {
    // Another start may have built the same.
    if (!existsSync(folder)) throw error;
    rmSync(unfinished, { recursive: true });
  }
  for (const name of readdirSync(DIST)) {
    const former = join(DIST, name);
    if (Date.now() - statSync(former).mtimeMs > DAY) rmSync(former, { recursive: true });
  }
}
