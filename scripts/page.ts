// The page's built files.
import { spawnSync } from "node:child_process";
import { existsSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";

const root = join(import.meta.dirname, "..");
const SOURCES = ["renderer", "bridge", "domain", "vite.config.ts", "package-lock.json"];

/** Answers their folder; builds them first when a source is newer. */
export function builtPage(): string {
  const dist = join(root, "dist");
  const page = join(dist, "index.html");
  const builtAt = existsSync(page) ? statSync(page).mtimeMs : 0;
  if (SOURCES.some((source) => changedAt(join(root, source)) > builtAt)) build(dist);
  return dist;
}

function changedAt(path: string): number {
  const { mtimeMs } = statSync(path);
  if (!statSync(path).isDirectory()) return mtimeMs;
  const inside = readdirSync(path).map((name) => changedAt(join(path, name)));
  return Math.max(mtimeMs, ...inside);
}

/** The former page stays whole until the new one is. */
function build(dist: string): void {
  console.log("Building the window's page…");
  const fresh = `${dist}.${process.pid}`;
  const vite = join(root, "node_modules/vite/bin/vite.js");
  const args = [vite, "build", "--outDir", fresh, "--logLevel", "error"];
  const { status } = spawnSync(process.execPath, args, { cwd: root, stdio: "inherit" });
  if (status !== 0) throw new Error("The window's page could not be built.");
  rmSync(dist, { recursive: true, force: true });
  renameSync(fresh, dist);
}
