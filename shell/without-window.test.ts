/** Tests the page in an ordinary browser, on a computer without a display. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { commonFlags } from "./browser.ts";
import { findBrowser } from "./find-browser.ts";
import { openShell } from "./open-shell.ts";
import { startPageBrowser } from "./page-browser.ts";
import type { Shell } from "./shell.ts";

const folder = mkdtempSync(join(tmpdir(), "halvery-page-"));
let shell: Shell;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  writeFileSync(join(folder, "index.html"), "<!doctype html><html><head></head><body>A page");
  for (const name of ["DISPLAY", "WAYLAND_DISPLAY", "HALVERY_HEADLESS"]) vi.stubEnv(name, "");
  shell = await openShell({
    pageBrowser: await startPageBrowser({ dataDir: folder, permissions: [] }),
    page: () => folder,
    contentSecurityPolicy: "default-src 'self'",
    width: 1000,
    height: 700,
    icon: "",
    development: false,
    bridgePath: "/bridge",
    connect: (send) => ({ receive: send, close() {} }),
    handle: async () => null,
    onClose: () => "close",
    onClosed: () => {},
    onLink: () => {},
    contextMenu: () => [],
    onPageLog: () => {},
  });
  await shell.window.open();
  const executablePath = findBrowser() ?? undefined;
  browser = await chromium.launch({ executablePath, args: commonFlags() });
  page = await browser.newPage();
  await page.goto(shell.window.link() ?? "");
  await page.getByText("A page").waitFor();
  await vi.waitUntil(() => shell.window.isFocused(), 60_000);
});
afterAll(async () => {
  await browser?.close();
  await shell?.close();
  rmSync(folder, { recursive: true });
});

test("a file is saved by the browser", async () => {
  const downloading = page.waitForEvent("download");
  expect(await shell.saveAs("Kunden ä.csv", "a,b")).toBe("Kunden ä.csv");
  const download = await downloading;
  expect(download.suggestedFilename()).toBe("Kunden ä.csv");
  expect(readFileSync(await download.path(), "utf8")).toBe("a,b");
});

test("an interrupted file doesn't count as saved", async () => {
  async function* broken() {
    yield Buffer.from("a,b");
    throw new Error("The service is away.");
  }
  await expect(shell.saveAs("a.csv", broken())).rejects.toThrow("The service is away.");
});

test("chosen files are uploaded", async () => {
  page.once("filechooser", (chooser) =>
    chooser.setFiles([
      { name: "a.csv", mimeType: "text/csv", buffer: Buffer.from("one") },
      { name: "b.csv", mimeType: "text/csv", buffer: Buffer.from("two") },
    ]),
  );
  await page.click("body");
  const paths = await shell.chooseFiles({ extensions: ["csv"], multiple: true });
  expect(paths.map((path) => readFileSync(path, "utf8"))).toEqual(["one", "two"]);
  expect(paths[1]).toMatch(/\/b\.csv$/);

  page.once("filechooser", (chooser) => chooser.setFiles([]));
  await page.click("body");
  expect(await shell.chooseFiles()).toEqual([]);
});

test("another address opens in a new tab", async () => {
  const opening = page.context().waitForEvent("page");
  await page.click("body");
  await shell.openExternal("https://example.com/consent");
  await opening;
  expect(page.url()).toMatch(/^http:\/\/[0-9a-f]{20}\.localhost:\d+\/$/);
});
