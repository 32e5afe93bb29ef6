/** The start of the program until a screen can be used, compared with a browser and an empty window. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { commonFlags } from "../../shell/browser.ts";
import { findBrowser } from "../../shell/find-browser.ts";
import type { Figure } from "../bench.ts";
import { EXAMPLE_USER, endWithProcess, openPage, prepareAccount, startProgram } from "./program.ts";

const TIMES = 8;

const SIGN_IN = "document.querySelector('form input') !== null";
const HOME = `document.querySelector("main h1") !== null && !document.querySelector("main [aria-label='Loading…']")`;

export async function startFigures(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), "halvery-bench-"));
  await signIn(join(folder, "home"));
  const signedOut: number[] = [];
  const signedIn: number[] = [];
  const browser: number[] = [];
  // The first start creates files that later ones only read, so it doesn't count.
  for (let i = 0; i <= TIMES; i++) {
    signedOut.push(await timeProgram(join(folder, "program"), SIGN_IN));
    signedIn.push(await timeProgram(join(folder, "home"), HOME));
    browser.push(await timeBrowser(join(folder, "browser")));
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  const against = (took: number[]) => Math.min(...took.slice(1)) / Math.min(...browser.slice(1));
  return [
    {
      name: "from the start to the sign-in screen, against a bare browser",
      value: against(signedOut),
      most: 2,
      unit: "×",
    },
    {
      name: "  to the finished home screen of a large account",
      value: against(signedIn),
      most: 2.5,
      unit: "×",
    },
  ];
}

/** Creates a large account, and signs in. */
async function signIn(folder: string): Promise<void> {
  await prepareAccount(join(folder, "service"));
  const { page, close } = await startProgram(folder);
  while (!(await page.run("window.api !== undefined"))) await sleep(50);
  await page.run(`api.auth.signIn("${EXAMPLE_USER.email}", "${EXAMPLE_USER.password}")`);
  await page.run("api.onboarding.complete()");
  await close();
}

async function timeProgram(folder: string, isThere: string): Promise<number> {
  const start = performance.now();
  const { page, close } = await startProgram(folder);
  while (!(await page.run(isThere))) await sleep(5);
  const took = performance.now() - start;
  await close();
  return took;
}

async function timeBrowser(profile: string): Promise<number> {
  const options = ["--headless", "--no-first-run", "--remote-debugging-port=0", ...commonFlags()];
  const start = performance.now();
  const browser = spawn(
    findBrowser() ?? "",
    [...options, `--user-data-dir=${profile}`, "about:blank"],
    { stdio: "ignore" },
  );
  endWithProcess(browser);
  const page = await openPage(profile, browser);
  await page.run("document.readyState");
  const took = performance.now() - start;
  page.close();
  browser.kill();
  await once(browser, "exit");
  return took;
}
