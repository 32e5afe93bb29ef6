// `npm run check -- FOLDER…` checks formatting, lint rules, types and tests of these folders, or of all.
import { spawnSync } from "node:child_process";
import { mkdirSync } from "node:fs";
import { snapFolder } from "../shell/browser-profile.ts";
import { findBrowser } from "../shell/find-browser.ts";
import { ensureBrowser } from "./browser.ts";
import { ensureMailServer } from "./mail-server.ts";

const named = process.argv.slice(2);
const folders = named.length > 0 ? named : ["."];
const steps: [tool: string, ...args: string[]][] = [
  ["biome", "check", "--error-on-warnings", ...folders],
  ["tsc", "-p", "."],
  ["tsc", "-p", "renderer"],
  ["tsc", "-p", "renderer/testing"],
  ["vitest", "run", "--passWithNoTests", ...folders],
];

ensureBrowser();
ensureMailServer();
// Tests and browser exchange files. A browser from a snap package can only use this folder.
const shared = snapFolder(findBrowser() ?? "");
if (shared) {
  mkdirSync(shared, { recursive: true });
  process.env.TMPDIR = shared;
}
const passes = steps.every(([tool, ...args]) => {
  const options = { stdio: "inherit", shell: process.platform === "win32" } as const;
  return spawnSync(tool, args, options).status === 0;
});
process.exit(passes ? 0 : 1);
