// The first step of `npm start` and similar commands. It works with any Node from 20 on, installs missing or changed
// packages, and continues with the Node from these packages.
import { spawn } from "node:child_process";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { install, NODE } from "./install.mjs";
import { bypassProxy } from "./own-computer.mjs";

const root = join(fileURLToPath(import.meta.url), "../..");
const [script, ...args] = process.argv.slice(2);
const FOR_USERS = ["scripts/start.ts", "scripts/service.ts"];
// When npm is told to end, it ends only its shell. So this process checks its parent, also during the installation.
const shell = process.ppid;

try {
  await install(!FOR_USERS.includes(script));
} catch (error) {
  console.error(error.message);
  process.exit(1);
}

bypassProxy();
// Node stores compiled code here, so that each process starts faster.
const env = { NODE_COMPILE_CACHE: join(root, "node_modules/.cache/node"), ...process.env };
const run = spawn(NODE, [join(root, script), ...args], { cwd: root, env, stdio: "inherit" });
// Ctrl+C ends both processes. This one waits for the other.
process.on("SIGINT", () => {});
process.on("SIGTERM", () => run.kill("SIGTERM"));
setInterval(() => process.ppid === shell || run.kill("SIGTERM"), 500);
run.on("exit", (code) => process.exit(code ?? 1));
