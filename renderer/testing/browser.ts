/**
 * A page of the interface in a real, headless browser, over a bridge whose answers the test gives:
 *
 *   const stage = await openStage();
 *   const page = await stage.open("/index.html#/contacts", { api: { contacts: { list: () => [anna] } } });
 *   …
 *   await stage.close();
 *
 * The functions of `api` run in the test itself, so they can record what they were asked.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { createServer } from "vite";
import { findBrowser } from "../../shell/find-browser.ts";

// biome-ignore lint/suspicious/noExplicitAny: a stand-in answers whatever its test needs
type Answer = (...args: any[]) => unknown;
export interface StubApi {
  [name: string]: Answer | StubApi;
}

export interface StageOptions extends BrowserContextOptions {
  api?: StubApi;
}

export interface Stage {
  /** Every call is a new window with storage of its own. */
  open(path: string, options?: StageOptions): Promise<Page>;
  close(): Promise<void>;
}

export async function openStage(): Promise<Stage> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("These tests need Chromium, Chrome or Edge.");
  const cacheDir = await mkdtemp(join(tmpdir(), "halvery-stage-"));
  const server = await createServer({
    configFile: fileURLToPath(new URL("../../vite.config.ts", import.meta.url)),
    root: fileURLToPath(new URL("..", import.meta.url)),
    // Servers that run side by side would write over each other's.
    cacheDir,
    logLevel: "error",
    server: { port: 0, host: "127.0.0.1", hmr: false, watch: null },
  });
  await server.listen();
  const browser = await chromium.launch({ executablePath, args: ["--no-sandbox"] });
  const baseURL = server.resolvedUrls?.local[0];
  return {
    async open(path, { api, ...options } = {}) {
      const context = await browser.newContext({
        baseURL,
        viewport: { width: 1440, height: 900 },
        ...options,
      });
      if (api) {
        await context.exposeFunction("answerAsTest", answerFrom(api));
        await context.addInitScript(installApi, operationPaths(api));
      }
      const page = await context.newPage();
      await page.goto(path);
      await page.evaluate("document.fonts.ready.then(() => null)");
      return page;
    },
    async close() {
      await browser.close();
      await server.close();
      await rm(cacheDir, { recursive: true, force: true });
    },
  };
}

type Outcome = { value: unknown } | { error: object };

function answerFrom(api: StubApi) {
  return async (path: string[], args: unknown[]): Promise<Outcome> => {
    const answer = path.reduce<unknown>((at, name) => (at as StubApi)[name], api) as Answer;
    try {
      return { value: await answer(...args) };
    } catch (failure) {
      return { error: { ...(failure as object), message: (failure as Error).message } };
    }
  };
}

function operationPaths(api: StubApi, above: string[] = []): string[][] {
  return Object.entries(api).flatMap(([name, entry]) =>
    typeof entry === "function" ? [[...above, name]] : operationPaths(entry, [...above, name]),
  );
}

/** Runs in the page, before its own scripts. */
function installApi(paths: string[][]): void {
  const page = globalThis as unknown as {
    api: Record<string, unknown>;
    answerAsTest: (path: string[], args: unknown[]) => Promise<Outcome>;
  };
  page.api = {};
  for (const path of paths) {
    let group = page.api;
    for (const name of path.slice(0, -1)) {
      group[name] ??= {};
      group = group[name] as Record<string, unknown>;
    }
    group[path.at(-1) as string] = async (...args: unknown[]) => {
      const outcome = await page.answerAsTest(path, args);
      if ("error" in outcome) throw Object.assign(new Error(), outcome.error);
      return outcome.value;
    };
  }
}
