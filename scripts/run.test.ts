import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished, test } from "vitest";

test("what npm started ends with npm", async () => {
  const data = mkdtempSync(join(tmpdir(), "halvery-run-"));
  onTestFinished(() => rmSync(data, { recursive: true }));
  const start = `"${process.execPath}" "${import.meta.dirname}/run.mjs" service/index.ts`;
  const shell = spawn("sh", ["-c", `${start}; true`], {
    env: { ...process.env, HALVERY_SERVICE_DATA: data },
  });
  await once(shell.stdout, "data");
  shell.kill("SIGTERM");
  // The last one who could write into it has ended.
  await once(shell.stdout, "close");
});
