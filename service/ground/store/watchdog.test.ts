import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";

/** Begins a statement without end, after many short ones. */
function endless() {
  const folder = mkdtempSync(join(tmpdir(), "halvery-watchdog-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const program = join(folder, "program.ts");
  writeFileSync(
    program,
    `import { startWatchdog, watched } from ${JSON.stringify(join(import.meta.dirname, "watchdog.ts"))};
     const work = (seconds) => { for (const end = Date.now() + seconds * 1_000; Date.now() < end; ); };
     startWatchdog();
     for (let i = 0; i < 30; i++) watched("short", 1, () => work(0.1));
     watched("maya.db: SELECT 'é'", 1, () => work(40));`,
  );
  return spawn(process.execPath, [program], { stdio: ["ignore", "ignore", "pipe"] });
}

test("a statement without end ends the process, and many short ones don't", async () => {
  const process = endless();
  const said = text(process.stderr);
  expect(await once(process, "exit")).toEqual([null, "SIGKILL"]);
  expect(await said).toMatch(/ends: maya.db: SELECT 'é'\n$/);
});

test("it ends also when nobody is left to hear why", async () => {
  const process = endless();
  process.stderr.destroy();
  expect(await once(process, "exit")).toEqual([null, "SIGKILL"]);
});
