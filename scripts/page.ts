// The page's built files, one folder for each state of its sources: a window that is open keeps the files it began with.
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

const ROOT = join(import.meta.dirname, "..");
const DIST = join(ROOT, "dist");
const SOURCES = ["renderer", "bridge", "domain", "vite.config.ts", "package-lock.json"];
const DAY = 24 * 60 * 60_000;
const LONGEST_BUILD = 120_000;

/** Answers their folder; builds them first when a source has changed. The gallery is a page for tests and developers. */
export function builtPage(mode: "production" | "gallery" = "production"): string {
  const changedAt = Math.max(...SOURCES.map((source) => lastChange(join(ROOT, source))));
  const folder = join(DIST, `${mode}-${Math.round(changedAt).toString(36)}`);
  if (existsSync(folder)) return folder;
  // Tests start side by side, and one build will do for all. The system frees the lock of a killed process.
  mkdirSync(DIST, { recursive: true });
  const turn = new DatabaseSync(join(DIST, `${mode}.lock`), { timeout: LONGEST_BUILD });
  try {
    turn.exec("BEGIN EXCLUSIVE");
    if (!existsSync(folder)) build(folder, mode);
  } finally {
    turn.close();
  }
  return folder;
}

function lastChange(path: string): number {
  const stats = statSync(path);
  if (!stats.isDirectory()) return stats.mtimeMs;
  const inside = readdirSync(path).map((name) => lastChange(join(path, name)));
  return Math.max(stats.mtimeMs, ...inside);
}

function build(folder: string, mode: string): void {
  console.log("Building the window's page…");
  const unfinished = `${folder}.unfinished`;
  const vite = join(ROOT, "node_modules/vite/bin/vite.js");
  const args = ["build", "--mode", mode, "--bypass-lock", "--outDir", unfinished];
  const { status } = spawnSync(process.execPath, [vite, ...args, "--logLevel", "error"], {
    cwd: ROOT,
    // Tests have a value of their own, with which the page would be larger, slower, and kept for users too.
    env: { ...process.env, NODE_ENV: "production" },
    stdio: "inherit",
  });
  if (status !== 0) throw new Error("The window's page could not be built.");
  renameSync(unfinished, folder);
  for (const name of readdirSync(DIST)) {
    const former = join(DIST, name);
    // Somebody may hold a lock, however old its file is.
    const isUnused = !name.endsWith(".lock") && Date.now() - statSync(former).mtimeMs > DAY;
    if (isUnused) rmSync(former, { recursive: true });
  }
}
