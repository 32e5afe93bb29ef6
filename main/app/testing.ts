/**
 * The whole program as its user starts it, in a window without a display:
 *
 *   const program = startProgram(newDataDir());
 *   const page = await program.page();
 */
import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { type Browser, chromium, type Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { spaceOutEvents, TIMEOUT_MS } from "../../renderer/testing/timing.ts";
import { windowProfile } from "../../shell/browser-profile.ts";
import { findBrowser } from "../../shell/find-browser.ts";

const SCRIPTS = join(import.meta.dirname, "../../scripts");

export interface Program {
  readonly process: ChildProcess;
  readonly dataDir: string;
  /** All that it has printed. */
  readonly output: string;
  /** Waits for it to be printed. */
  printed(pattern: RegExp): Promise<RegExpExecArray>;
  /** The window's page. */
  page(): Promise<Page>;
  /** The exit code. */
  readonly ended: Promise<number | null>;
}

export function newDataDir(): string {
  const dataDir = mkdtempSync(join(tmpdir(), "halvery-"));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 10 }));
  return dataDir;
}

/** Ends with the test. */
export function startProgram(
  dataDir: string,
  {
    args = [],
    env = {},
    script = "start.ts",
  }: { args?: string[]; env?: NodeJS.ProcessEnv; script?: string } = {},
): Program {
  const environment: NodeJS.ProcessEnv = {
    PATH: process.env.PATH,
    HOME: process.env.HOME,
    NODE_COMPILE_CACHE: process.env.NODE_COMPILE_CACHE,
    HALVERY_BROWSER: process.env.HALVERY_BROWSER,
    HALVERY_DATA_DIR: dataDir,
    HALVERY_HEADLESS: "1",
    HALVERY_DEVTOOLS_PORT: "0",
    HALVERY_TEST_KEY: "a key for tests",
    ...env,
  };
  const profile = windowProfile(findBrowser(environment) ?? "", dataDir, environment.HOME);
  const portFile = join(profile, "DevToolsActivePort");
  rmSync(portFile, { force: true });
  const started = spawn(process.execPath, [join(SCRIPTS, script), ...args], {
    env: environment,
    stdio: ["ignore", "pipe", "pipe"],
  });
  let output = "";
  for (const stream of [started.stdout, started.stderr]) {
    stream.setEncoding("utf8").on("data", (text: string) => {
      output += text;
    });
  }
  const ended = new Promise<number | null>((resolve) => started.once("exit", resolve));
  let browser: Browser | undefined;
  onTestFinished(async () => {
    await browser?.close().catch(() => {});
    started.kill();
    await ended;
    rmSync(profile, { recursive: true, force: true, maxRetries: 10 });
  });

  return {
    process: started,
    dataDir,
    ended,
    get output() {
      return output;
    },
    async printed(pattern) {
      for (;;) {
        const found = pattern.exec(output);
        if (found) return found;
        if (started.exitCode !== null) throw new Error(`It ended, and printed only:\n${output}`);
        await sleep(50);
      }
    },
    async page() {
      // The file is there a moment before its text.
      let port = "";
      while (!port) {
        if (started.exitCode !== null) throw new Error(`It ended, and printed only:\n${output}`);
        await sleep(50);
        if (existsSync(portFile)) [port = ""] = readFileSync(portFile, "utf8").split("\n");
      }
      if (!browser?.isConnected()) {
        browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      }
      const context = browser.contexts()[0];
      if (!context) throw new Error("The browser has no window.");
      context.setDefaultTimeout(TIMEOUT_MS);
      const page = context.pages()[0] ?? (await context.waitForEvent("page"));
      // In the small window of a browser without a display, notices would lie over the dialogs' buttons.
      await page.setViewportSize({ width: 1440, height: 900 });
      // Without a graphics card, what moves takes a processor of its own.
      await page.emulateMedia({ reducedMotion: "reduce" });
      await page.addInitScript(spaceOutEvents);
      // A page that is being loaded runs it by itself.
      await page.evaluate(spaceOutEvents).catch(() => {});
      return page;
    },
  };
}

/** The page of a program, one of its own unless given, in which Maya has just signed up. */
export async function signedUpPage(program = startProgram(newDataDir())): Promise<Page> {
  const page = await program.page();
  await signUp(page);
  return page;
}

/**
 * Signs Maya up in a new program. What is given runs in the page before she enters, and its result is answered:
 *
 *   const id = await signUp<string>(page, `return (await api.companies.create({ name: "Harbour Row" })).id;`);
 */
export async function signUp<T = void>(page: Page, before = ""): Promise<T> {
  await page.getByRole("heading", { name: "Create your account" }).waitFor();
  const result = (await page.evaluate(`(async () => {
    await api.auth.signUp("maya@shop.test", "correct horse", "Maya");
    await api.onboarding.complete();
    const result = await (async () => {${before}})();
    location.reload();
    return result;
  })()`)) as T;
  await page.getByRole("heading", { name: /Maya$/ }).waitFor();
  return result;
}

/** Linux only; elsewhere the list is empty. */
export function processesNaming(text: string): string[] {
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .filter((id) => {
      try {
        const about = ["cmdline", "environ"].map((file) => readFileSync(`/proc/${id}/${file}`));
        return about.some((content) => content.includes(text));
      } catch {
        return false;
      }
    });
}
