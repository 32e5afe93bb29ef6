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

    const env = { HV_WORKER_API_URL: "http://127.0.0.1:9" };
    const further = async () => {
      const program = startProgram(dataDir, { env });
      await program.ended;
      return program.output;
    };
    expect(await further()).toContain("Its window offers to start it anew.");
    await page.evaluate("dispatchEvent(new Event('focus'))");
    await page.getByText("Halvery was started for another account service.").waitFor();
    // The page may be gone before the click is done.
    void page
      .getByRole("button", { name: "Start it" })
      .click()
      .catch(() => {});
    expect(await first.ended).toBe(0);
    expect(await further()).toBe("Halvery is open already.\n");

    await end();
    await startProgram(dataDir, { script: "open.ts" }).page();
    expect(await further()).toBe("Halvery is open already.\n");
  },
);
