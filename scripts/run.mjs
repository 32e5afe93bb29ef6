// What `npm start` and its siblings call first. It runs on any Node from 20 on, installs the packages when they are
// missing or have changed, and goes on with the Node that the packages bring.
import { spawn } from "node:child_process";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { install, NODE } from "./install.mjs";
import { bypassProxy } from "./own-computer.mjs";

const root = join(fileURLToPath(import.meta.url), "../..");
const [script, ...args] = process.argv.slice(2);
const FOR_USERS = ["scripts/start.ts", "scripts/service.ts"];
// When npm is told to end, it ends its shell only, and nobody tells this process. That may also happen during the installation.
const shell = process.ppid;

try {
  await install(!FOR_USERS.includes(script));
} catch (error) {
  console.error(error.message);
  process.exit(1);
}

bypassProxy();
// Every process from here on starts faster with what former ones compiled.
const env = { NODE_COMPILE_CACHE: join(root, "node_modules/.cache/node"), ...process.env };
const run = spawn(NODE, [join(root, script), ...args], { cwd: root, env, stdio: "inherit" });
// Ctrl+C reaches both processes by itself; this one leaves when the other has ended.
process.on("SIGINT", () => {});
process.on("SIGTERM", () => run.kill("SIGTERM"));
setInterval(() => process.ppid === shell || run.kill("SIGTERM"), 500);
run.on("exit", (code) => process.exit(code ?? 1));
