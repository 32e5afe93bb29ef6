// `npm run check -- FOLDER`: form, lint, import directions, types and tests of one folder; without a folder, of all.
import { spawnSync } from "node:child_process";
import { ensureBrowser } from "./browser.ts";

export function check(folder: string | undefined): boolean {
  ensureBrowser();
  const steps: [string, ...string[]][] = [
    ["biome", "check", "--error-on-warnings", folder ?? "."],
    ["tsc", "-p", "."],
    ["tsc", "-p", "renderer"],
    ["tsc", "-p", "renderer/testing"],
    ["vitest", "run", ...(folder ? [`${folder}/`, "--passWithNoTests"] : [])],
  ];
  return steps.every(([tool, ...args]) => {
    const run = spawnSync(`node_modules/.bin/${tool}`, args, {
      stdio: "inherit",
      shell: process.platform === "win32",
    });
    return run.status === 0;
  });
}

if (import.meta.main) process.exit(check(process.argv[2]) ? 0 : 1);
