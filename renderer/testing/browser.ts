/**
 * Opens a page of the interface in a real, headless browser. The test provides the replies of the main process:
 *
 *   test("a contact opens from the list", async () => {
 *     const page = await openPage("#/contacts", { api: { contacts: { list: () => [anna] } } });
 *     await page.getByText("Anna").click();
 *   });
 *
 * The functions of `api` run in the test itself, so they can record their calls. The page closes by itself after the
 * test. Starting a browser takes longer than most tests, so tests share one browser and its first window. Storage,
 * clock, routes and scripts are reset between tests.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import {
  type Browser,
  type BrowserContext,
  type BrowserContextOptions,
  chromium,
  type Page,
} from "playwright-core";
import { onTestFinished } from "vitest";
import { builtPage } from "../../scripts/built.ts";
import { commonFlags } from "../../shell/browser.ts";
import { findBrowser } from "../../shell/find-browser.ts";
import { spaceOutEvents, TIMEOUT_MS } from "./timing.ts";

// biome-ignore lint/suspicious/noExplicitAny: a stand-in answers whatever its test needs
type Answer = (...args: any[]) => unknown;
export interface StubApi {
  [name: string]: Answer | StubApi;
}

export interface PageOptions extends BrowserContextOptions {
  api?: StubApi;
}

/**
 * `address` is the part after the program's own, or `gallery.html`. A second page in the same test has its own storage.
 */
export async function openPage(address = "", options: PageOptions = {}): Promise<Page> {
  shared ??= startBrowser();
  const browser = await shared;
  if (isTaken) {
    const context = await browser.newContext(windowOptions(options));
    onTestFinished(() => context.close());
    return show(context, address, options);
  }
  isTaken = true;
  onTestFinished(async () => {
    await browser._disconnectFromReusedContext("Its test has ended.");
    isTaken = false;
  });
  return show(await browser._newContextForReuse(windowOptions(options)), address, options);
}

export interface Stage {
  open(address?: string, options?: PageOptions): Promise<Page>;
  close(): Promise<void>;
}

/** For scripts that aren't tests, such as taking screenshots. Starts its own browser, which must be closed. */
export async function openStage(pageName: "index.html" | "gallery.html"): Promise<Stage> {
  const browser = await startBrowser();
  return {
    async open(address = "", options = {}) {
      const context = await browser.newContext(windowOptions(options));
      return show(context, pageName + address, options);
    },
    close: () => browser.close(),
  };
}

/** Internal functions of Playwright, whose own test runner uses them to reset a window between tests. */
interface ReusingBrowser extends Browser {
  _newContextForReuse: Browser["newContext"];
  _disconnectFromReusedContext(reason: string): Promise<void>;
}

/** Closed with the process. */
let shared: Promise<ReusingBrowser> | undefined;
let isTaken = false;

async function startBrowser(): Promise<ReusingBrowser> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("These tests need Chromium, Chrome or Edge.");
  return (await chromium.launch({ executablePath, args: commonFlags() })) as ReusingBrowser;
}

function windowOptions({ api: _, ...options }: PageOptions): BrowserContextOptions {
  return {
    viewport: { width: 1440, height: 900 },
    // The brand mark's first spin would keep a processor busy.
    reducedMotion: "reduce",
    ...options,
  };
}

/** Looked up once, so that all tests use the same build while somebody edits the page. */
const folders: { production?: string; gallery?: string } = {};

async function show(context: BrowserContext, address: string, { api }: PageOptions): Promise<Page> {
  const url = new URL(address, "http://localhost/index.html");
  const mode = url.pathname === "/gallery.html" ? "gallery" : "production";
  folders[mode] ??= builtPage(mode);
  const folder = folders[mode];
  await context.route("**", (route) => {
    const path = join(folder, new URL(route.request().url()).pathname);
    return route.fulfill(existsSync(path) ? { path } : { status: 404 });
  });
  context.setDefaultTimeout(TIMEOUT_MS);
  await context.addInitScript(spaceOutEvents);
  if (api) {
    await context.exposeFunction("answerAsTest", answerFrom(api));
    await context.addInitScript(installApi, operationPaths(api));
  }
  const page = context.pages()[0] ?? (await context.newPage());
  page.on("pageerror", (failure) => console.error("In the page:", failure));
  await page.goto(url.href);
  await page.evaluate("document.fonts.ready.then(() => null)");
  return page;
}

type Outcome = { value: unknown } | { error: object };

/** Drops a file from outside on the page's heading. */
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

/**
 * Returns the milliseconds that the page itself has worked. Unlike the passed time, this doesn't depend on other
 * programs.
 */
export async function pageWorkFor(page: Page, run: () => Promise<unknown>): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  const worked = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return 1_000 * (metrics.find(({ name }) => name === "ThreadTime")?.value ?? Number.NaN);
  };
  const before = await worked();
  await run();
  return (await worked()) - before;
}

/**
 * Lifts the focused item, which the arrow keys then move. Waits a moment, because the list doesn't listen to them at
 * once.
 */
export async function lift(page: Page): Promise<void> {
  await page.keyboard.press("Space");
  await page.evaluate("new Promise((done) => setTimeout(done))");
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

/** Runs in the page before its own scripts. */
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
