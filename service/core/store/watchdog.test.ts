import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";

/** Starts a process that runs many short functions, and then one that never ends. */
function endless() {
  const folder = mkdtempSync(join(tmpdir(), "halvery-watchdog-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const program = join(folder, "program.ts");
  writeFileSync(
    program,
    `import { startWatchdog, withTimeLimit } from ${JSON.stringify(join(import.meta.dirname, "watchdog.ts"))};
     const work = (seconds) => { for (const end = Date.now() + seconds * 1_000; Date.now() < end; ); };
     startWatchdog();
     for (let i = 0; i < 30; i++) withTimeLimit("short", 1, () => work(0.1));
     withTimeLimit("maya.db: SELECT 'é'", 1, () => work(40));`,
  );
  return spawn(process.execPath, [program], { stdio: ["ignore", "ignore", "pipe"] });
}

test("a function that never ends gets its process killed, and many short ones don't", async () => {
  const process = endless();
  const said = text(process.stderr);
  expect(await once(process, "exit")).toEqual([null, "SIGKILL"]);
  expect(await said).toMatch(/ends: maya.db: SELECT 'é'\n$/);
});

test("the process is killed even if nobody reads its log", async () => {
  const process = endless();
  process.stderr.destroy();
  expect(await once(process, "exit")).toEqual([null, "SIGKILL"]);
});
