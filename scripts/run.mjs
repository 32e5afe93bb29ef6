// What `npm start` and its siblings call first. It runs on any Node from 20 on, installs the packages when they
// are missing or have changed, and goes on with the Node that the packages bring.
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const root = join(fileURLToPath(import.meta.url), "../..");
const [script, ...args] = process.argv.slice(2);

const lock = createHash("sha256")
  .update(readFileSync(join(root, "package-lock.json")))
  .digest("hex");
const installed = join(root, "node_modules/.installed-lock");
if (!existsSync(installed) || readFileSync(installed, "utf8") !== lock) {
  console.log("Installing packages…");
  // Starting from nothing is exact; otherwise only what changed is fetched.
  const how = existsSync(join(root, "node_modules")) ? "install" : "ci";
  const done = spawnSync("npm", [how, "--no-audit", "--no-fund", "--loglevel=error"], {
    cwd: root,
    stdio: "inherit",
    shell: process.platform === "win32",
  });
  if (done.status !== 0) process.exit(done.status ?? 1);
  writeFileSync(installed, lock);
}

const node = join(
  root,
  "node_modules/node/bin",
  process.platform === "win32" ? "node.exe" : "node",
);
// Every process from here on starts faster with what former ones compiled.
const env = { NODE_COMPILE_CACHE: join(root, "node_modules/.cache/node"), ...process.env };
const run = spawn(node, [join(root, script), ...args], { cwd: root, env, stdio: "inherit" });
// Ctrl+C reaches both processes by itself; this one leaves when the other has ended.
process.on("SIGINT", () => {});
process.on("SIGTERM", () => run.kill("SIGTERM"));
// When npm is told to end, it ends its shell only, and nobody tells this process.
const shell = process.ppid;
setInterval(() => process.ppid === shell || run.kill("SIGTERM"), 500);
run.on("exit", (code) => process.exit(code ?? 1));
run.on("error", () => {
  // npm was told to run no scripts of packages, and this one fetches its program with one.
  console.error("Node.js 26 is missing. Type: npm rebuild node --ignore-scripts=false");
  process.exit(1);
});
