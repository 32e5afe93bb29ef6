// What is built before it runs, one folder for each state of its sources: a program that runs keeps the files it began with.
import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

const ROOT = join(import.meta.dirname, "..");
const DIST = join(ROOT, "dist");
const PAGE_SOURCES = ["renderer", "bridge", "domain", "vite.config.ts", "package-lock.json"];
const SERVICE_SOURCES = ["service", "domain", "vite.service.ts", "package-lock.json"];
const DAY = 24 * 60 * 60_000;
const LONGEST_BUILD = 120_000;

/** Answers the folder of the page's files. The gallery is a page for tests and developers. */
export function builtPage(mode: "production" | "gallery" = "production"): string {
  return built("the window's page", mode, PAGE_SOURCES, ["--mode", mode]);
}

/** Answers the file that starts the account service. */
export function builtService(): string {
  const args = ["--config", "vite.service.ts"];
  return join(built("the account service", "service", SERVICE_SOURCES, args), "service.mjs");
}

/** Answers their folder; builds them first when a source has changed. */
function built(what: string, name: string, sources: string[], args: string[]): string {
  const changedAt = Math.max(...sources.map((source) => lastChange(join(ROOT, source))));
  const folder = join(DIST, `${name}-${Math.round(changedAt).toString(36)}`);
  if (existsSync(folder)) return folder;
  // Tests start side by side, and one build will do for all. The system frees the lock of a killed process.
  mkdirSync(DIST, { recursive: true });
  const turn = new DatabaseSync(join(DIST, `${name}.lock`), { timeout: LONGEST_BUILD });
  try {
    turn.exec("BEGIN EXCLUSIVE");
    if (!existsSync(folder)) {
      console.log(`Building ${what}…`);
      if (!build(folder, args)) throw new Error(`Building ${what} failed.`);
      removeFormer(name);
    }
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

function build(folder: string, args: string[]): boolean {
  const unfinished = `${folder}.unfinished`;
  const vite = join(ROOT, "node_modules/vite/bin/vite.js");
  const { status } = spawnSync(
    process.execPath,
    [vite, "build", ...args, "--bypass-lock", "--outDir", unfinished, "--logLevel", "error"],
    {
      cwd: ROOT,
      // Tests have a value of their own, with which the page would be larger, slower, and kept for users too.
      env: { ...process.env, NODE_ENV: "production" },
      stdio: "inherit",
    },
  );
  if (status === 0) renameSync(unfinished, folder);
  return status === 0;
}

function removeFormer(name: string): void {
  for (const entry of readdirSync(DIST)) {
    const former = join(DIST, entry);
    const isUnused = entry.startsWith(`${name}-`) && Date.now() - statSync(former).mtimeMs > DAY;
    if (isUnused) rmSync(former, { recursive: true });
  }
}
