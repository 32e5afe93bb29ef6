import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";

test("a statement without end ends the process, and many short ones don't", () => {
  const folder = mkdtempSync(join(tmpdir(), "halvery-watchdog-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const program = join(folder, "program.ts");
  writeFileSync(
    program,
    `import { startWatchdog, watched } from ${JSON.stringify(join(import.meta.dirname, "watchdog.ts"))};
     const work = (seconds) => { for (const end = Date.now() + seconds * 1_000; Date.now() < end; ); };
     startWatchdog();
     for (let i = 0; i < 30; i++) watched("short", 1, () => work(0.1));
     watched("maya.db: SELECT 1", 1, () => work(40));`,
  );
  const { signal, stderr } = spawnSync(process.execPath, [program]);
  expect(signal).toBe("SIGKILL");
  expect(String(stderr)).toContain("ends: maya.db: SELECT 1");
});
