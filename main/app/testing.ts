/**
 * For tests: starts the whole program as users do, in a window without a display.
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
  readonly output: string;
  printed(pattern: RegExp): Promise<RegExpExecArray>;
  page(): Promise<Page>;
  /** The exit code. */
  readonly ended: Promise<number | null>;
}

export function newDataDir(): string {
  const dataDir = mkdtempSync(join(tmpdir(), "halvery-"));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 10 }));
  return dataDir;
}

/** The program ends with the test. */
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
      // The browser creates the file a moment before it writes the port.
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
      await page.setViewportSize({ width: 1440, height: 900 });
      // Without a graphics card, animations need a lot of processor time.
      await page.emulateMedia({ reducedMotion: "reduce" });
      await page.addInitScript(spaceOutEvents);
      // This fails while the page is loading, but then the init script runs anyway.
      await page.evaluate(spaceOutEvents).catch(() => {});
      return page;
    },
  };
}

export async function signedUpPage(program = startProgram(newDataDir())): Promise<Page> {
  const page = await program.page();
  await signUp(page);
  return page;
}

/**
 * Signs Maya up in a new program. The code in `before` runs in the page before she sees it. Returns the result of this
 * code:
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

/** Works only on Linux. */
export function processesNaming(text: string): string[] {
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .filter((id) => {
      try {
        const contents = ["cmdline", "environ"].map((file) => readFileSync(`/proc/${id}/${file}`));
        return contents.some((content) => content.includes(text));
      } catch {
        return false;
      }
    });
}
