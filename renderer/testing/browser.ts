/**
 * A page of the interface in a real, headless browser, over a bridge whose answers the test gives:
 *
 *   const stage = await openStage("index.html");
 *   const page = await stage.open("#/contacts", { api: { contacts: { list: () => [anna] } } });
 *   …
 *   await stage.close();
 *
 * The functions of `api` run in the test itself, so they can record what they were asked.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { type BrowserContextOptions, chromium, type Page } from "playwright-core";
import { builtPage } from "../../scripts/page.ts";
import { usualFlags } from "../../shell/browser.ts";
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
  /** Every call is a new window with storage of its own; `address` is what follows the page's name. */
  open(address?: string, options?: StageOptions): Promise<Page>;
  close(): Promise<void>;
}

/** The pages in `renderer/`. */
export async function openStage(pageName: "index.html" | "gallery.html"): Promise<Stage> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("These tests need Chromium, Chrome or Edge.");
  const folder = builtPage(pageName === "gallery.html" ? "gallery" : "production");
  const browser = await chromium.launch({ executablePath, args: usualFlags() });
  return {
    async open(address = "", { api, ...options } = {}) {
      const context = await browser.newContext({
        viewport: { width: 1440, height: 900 },
        // The mark's first spin alone would keep a processor busy.
        reducedMotion: "reduce",
        ...options,
      });
      await context.route("**", (route) => {
        const path = join(folder, new URL(route.request().url()).pathname);
        return route.fulfill(existsSync(path) ? { path } : { status: 404 });
      });
      if (api) {
        await context.exposeFunction("answerAsTest", answerFrom(api));
        await context.addInitScript(installApi, operationPaths(api));
      }
      const page = await context.newPage();
      page.on("pageerror", (failure) => console.error("In the page:", failure));
      await page.goto(`http://localhost/${pageName}${address}`);
      await page.evaluate("document.fonts.ready.then(() => null)");
      return page;
    },
    close: () => browser.close(),
  };
}

type Outcome = { value: unknown } | { error: object };

/** Drags a file from outside over the page's heading, and drops it there. */
export async function dropFile(page: Page, name: string, text = "-"): Promise<void> {
  const dataTransfer = await page.evaluateHandle(
    ([name, text]) => {
      const data = new DataTransfer();
      data.items.add(new File([text], name));
      return data;
    },
    [name, text] as const,
  );
  for (const type of ["dragover", "drop"]) await page.dispatchEvent("h1", type, { dataTransfer });
}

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
