import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import { newDataDir, processesNaming, signedUpPage, startProgram } from "./testing.ts";

test.runIf(process.platform === "linux")(
  "a start for another account service is offered in the window, and holds for the menu from then on",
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
    const further = startProgram(dataDir, { env: { HV_WORKER_API_URL: service } });
    expect(await further.ended).toBe(0);
    expect(further.output).toContain("Its window offers to start it anew.");
    await page.evaluate("dispatchEvent(new Event('focus'))");
    await page.getByText("Halvery was started for another account service.").waitFor();
    // The page may be gone before the click is done.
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
