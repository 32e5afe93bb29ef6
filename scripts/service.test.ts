import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";

const SCRIPT = join(import.meta.dirname, "service.ts");

test.runIf(process.platform === "linux")(
  "after a crash, a company's service has the same port again, and it ends on request",
  async () => {
    const dataDir = mkdtempSync(join(tmpdir(), "halvery-service-"));
    onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
    const start = () => {
      const started = spawn(process.execPath, [SCRIPT], {
        env: { ...process.env, HALVERY_SERVICE_DATA: dataDir },
      });
      const ended = once(started, "exit");
      onTestFinished(async () => {
        started.kill();
        await ended;
      });
      return { started, ended };
    };

    const { started, ended } = start();
    const address = String(await once(started.stdout, "data"));
    expect(address).toContain("HV_WORKER_API_URL=http://127.0.0.1:");
    const children = `/proc/${started.pid}/task/${started.pid}/children`;
    process.kill(Number(readFileSync(children, "utf8")), "SIGKILL");
    expect(String(await once(started.stdout, "data"))).toBe(address);

    // Nobody ends this service now.
    started.kill("SIGKILL");
    await ended;
    const next = start();
    expect(String(await once(next.started.stdout, "data"))).toBe(address);
    next.started.kill("SIGTERM");
    expect(await next.ended).toEqual([0, null]);
  },
);
