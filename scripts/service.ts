// `npm run service` runs the account service for the desktops of a company, and restarts it after a crash.
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";

const ENTRY = join(import.meta.dirname, "../service/index.ts");

let service: ChildProcess | undefined;
let isEnding = false;
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
  process.on(signal, () => {
    isEnding = true;
    // Ctrl+C also reaches the service directly.
    service?.kill("SIGTERM");
  });
}

while (!isEnding) {
  const running = spawn(process.execPath, [ENTRY, ...process.argv.slice(2)], {
    env: { ...process.env, HALVERY_SERVICE_WATCHED: "1" },
    stdio: ["inherit", "pipe", "inherit"],
  });
  service = running;
  // The service prints its address when it has started.
  let hasStarted = false;
  running.stdout.on("data", (text: Buffer) => {
    hasStarted = true;
    process.stdout.write(text);
  });
  const [code, signal] = await once(running, "close");
  if (isEnding) break;
  if (code === 0 || !hasStarted) {
    process.exitCode = code ?? 1;
    break;
  }
  console.error(`[service] It ended (${signal ?? `code ${code}`}). Starting it again.`);
  await pause(1_000);
}
