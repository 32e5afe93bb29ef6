import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import { newDataDir, processesNaming, signedUpPage, startProgram } from "./testing.ts";

test.runIf(process.platform === "linux")(
  "after a start with another account service, the window offers a restart, and the menu uses that service, too",
  async () => {
    const dataDir = newDataDir();
    const end = async () => {
      await expect
        .poll(() => {
          const left = processesNaming(dataDir);
          for (const id of left) process.kill(Number(id), "SIGKILL");
          return left;
        })
        .toEqual([]);
    };
    onTestFinished(end);
    const first = startProgram(dataDir);
    const page = await signedUpPage(first);

    const service = `http://127.0.0.1:9/${randomUUID()}`;
    const second = startProgram(dataDir, { env: { HV_WORKER_API_URL: service } });
    expect(await second.ended).toBe(0);
    expect(second.output).toContain("Its window offers to start it anew.");
    await page.evaluate("dispatchEvent(new Event('focus'))");
    await page.getByText("Halvery was started for another account service.").waitFor();
    // The page may close before the click has finished.
    void page
      .getByRole("button", { name: "Start it" })
      .click()
      .catch(() => {});
    expect(await first.ended).toBe(0);
    await expect.poll(() => processesNaming(service).length).toBeGreaterThan(0);

    await end();
    const fromMenu = startProgram(dataDir, { script: "open.ts" });
    await fromMenu.printed(new RegExp(`No account service answers at ${service}`));
  },
);
