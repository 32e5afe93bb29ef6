// `npm run check -- FOLDER`: form, lint, import directions, types and tests of one folder; without a folder, of all.
import { spawnSync } from "node:child_process";
import { ensureBrowser } from "./browser.ts";
import { ensureMailServer } from "./mail-server.ts";

const folder = process.argv[2] ?? ".";
const steps: [tool: string, ...args: string[]][] = [
  ["biome", "check", "--error-on-warnings", folder],
  ["tsc", "-p", "."],
  ["tsc", "-p", "renderer"],
  ["tsc", "-p", "renderer/testing"],
  ["vitest", "run", "--passWithNoTests", folder],
];

ensureBrowser();
ensureMailServer();
const passes = steps.every(([tool, ...args]) => {
  const options = { stdio: "inherit", shell: process.platform === "win32" } as const;
  return spawnSync(tool, args, options).status === 0;
});
process.exit(passes ? 0 : 1);
