// `npm run check -- FOLDER…`: form, lint, import directions, types and tests of the folders named, or of all.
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
// The tests hand files to the browser, and it to them. A snap shares no other folder with them.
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
