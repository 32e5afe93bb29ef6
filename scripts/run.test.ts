import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished, test } from "vitest";
import { newDataDir, signedUpPage, startProgram } from "../main/app/testing.ts";

test("processes that npm has started end with npm", async () => {
  const data = mkdtempSync(join(tmpdir(), "halvery-run-"));
  onTestFinished(() => rmSync(data, { recursive: true }));
  const start = `"${process.execPath}" "${import.meta.dirname}/run.mjs" service/index.ts`;
  const shell = spawn("sh", ["-c", `${start}; true`], {
    env: { ...process.env, HALVERY_SERVICE_DATA: data },
  });
  await once(shell.stdout, "data");
  shell.kill("SIGTERM");
  // Waits until the last process that could write to the folder has ended.
  await once(shell.stdout, "close");
});

test.each([
  ["npm", "run.mjs", ["scripts/start.ts"]],
  ["the menu", "open.ts", []],
])(
  "started by %s on a computer with a proxy, the program reaches its own service",
  async (_, script, args) => {
    const env = { NODE_USE_ENV_PROXY: "1", HTTP_PROXY: "http://127.0.0.1:9" };
    await signedUpPage(startProgram(newDataDir(), { script, args, env }));
  },
);
