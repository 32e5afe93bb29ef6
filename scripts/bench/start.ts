/** How long the program takes to a screen that can be used, against a bare browser with an empty window. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { usualFlags } from "../../shell/browser.ts";
import { findBrowser } from "../../shell/find-browser.ts";
import type { Figure } from "../bench.ts";
import { openPage, startProgram } from "./program.ts";

const TIMES = 4;

export async function startFigures(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "halvery-bench-"));
  const program: number[] = [];
  const browser: number[] = [];
  // The first start makes what later ones find.
  for (let i = 0; i <= TIMES; i++) {
    program.push(await timeProgram(join(folder, "program")));
    browser.push(await timeBrowser(join(folder, "browser")));
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  return [
    {
      name: "from the start to the sign-in screen, against a bare browser",
      value: Math.min(...program.slice(1)) / Math.min(...browser.slice(1)),
      most: 3,
      unit: "×",
    },
  ];
}

async function timeProgram(folder: string): Promise<number> {
  const start = performance.now();
  const { page, close } = await startProgram(folder);
  while (!(await page.run("document.querySelector('form input') !== null"))) await sleep(5);
  const took = performance.now() - start;
  await close();
  return took;
}

async function timeBrowser(profile: string): Promise<number> {
  const options = ["--headless", "--no-first-run", "--remote-debugging-port=0", ...usualFlags()];
  const start = performance.now();
  const browser = spawn(
    findBrowser() ?? "",
    [...options, `--user-data-dir=${profile}`, "about:blank"],
    { stdio: "ignore" },
  );
  const page = await openPage(profile);
  await page.run("document.readyState");
  const took = performance.now() - start;
  page.close();
  browser.kill();
  await once(browser, "exit");
  return took;
}
