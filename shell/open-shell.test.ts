import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { windowProfile } from "./browser-profile.ts";
import { findBrowser } from "./find-browser.ts";
import { openShell } from "./open-shell.ts";
import { startPageBrowser } from "./page-browser.ts";
import type { Shell } from "./shell.ts";

const PAGE = `<!doctype html><html><head><title>A page</title></head><body>
  <input value="typed text"><a id="web" href="https://example.com/">web</a>
  <a id="tasks" href="#/tasks">tasks</a><a id="lost" href="/elsewhere">lost</a>
  <iframe sandbox="allow-same-origin allow-popups"
    srcdoc="<base target=_blank><a href='https://example.org/mail'>in a mail</a>"></iframe>
  <script src="/app.js"></script></body></html>`;
const SCRIPT = `const socket = new WebSocket("ws://localhost/bridge");
  socket.binaryType = "arraybuffer";
  socket.onmessage = ({data}) => { document.title = new TextDecoder().decode(data); };
  socket.onopen = () => socket.send(new TextEncoder().encode("question"));`;

let folder: string;
let profile: string;
let shell: Shell;
let browser: Browser;
let page: Page;
let closing: "hide" | "close" = "hide";
const asked: string[] = [];

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "halvery-shell-"));
  mkdirSync(join(folder, "page"));
  writeFileSync(join(folder, "page/index.html"), PAGE);
  writeFileSync(join(folder, "page/app.js"), SCRIPT);
  vi.stubEnv("HALVERY_HEADLESS", "1");
  vi.stubEnv("HALVERY_DEVTOOLS_PORT", "0");
  vi.stubEnv("HALVERY_TEST_KEY", "key");
  const { promise: loaded, resolve: setLoaded } = Promise.withResolvers<void>();
  shell = await openShell({
    pageBrowser: await startPageBrowser({
      dataDir: folder,
      permissions: ["microphone", "clipboard-write"],
    }),
    page: () => join(folder, "page"),
    contentSecurityPolicy: "default-src 'self'; style-src 'unsafe-inline'",
    width: 1000,
    height: 700,
    icon: "",
    development: false,
    bridgePath: "/bridge",
    connect: (send) => ({
      receive(frame) {
        send(Buffer.concat([Buffer.from("answer to "), frame]));
        setLoaded();
      },
      close() {},
    }),
    handle: async () => null,
    onClose: () => closing,
    onClosed: () => void asked.push("closed"),
    onLink: (url) => void asked.push(url),
    contextMenu: ({ editable, selection, linkUrl }) => [
      { label: linkUrl ?? `${editable} ${selection}`, action: { edit: "selectAll" } },
    ],
    onPageLog: (text) => void asked.push(text),
  });
  await shell.window.open();
  // Playwright misses frames that arrive while it connects.
  await loaded;
  profile = windowProfile(findBrowser() ?? "", folder);
  const [port] = readFileSync(join(profile, "DevToolsActivePort"), "utf8").split("\n");
  browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  page = browser.contexts()[0]?.pages()[0] as Page;
  await page.waitForFunction("document.title === 'answer to question'");
});
afterAll(async () => {
  await browser?.close();
  await shell?.close();
  for (const own of [profile, folder]) {
    rmSync(own, { recursive: true, force: true, maxRetries: 10 });
  }
});
beforeEach(() => void asked.splice(0));

const heard = (expected: string[]) => expect.poll(() => asked).toEqual(expected);

test("links to other addresses are reported, and the page stays open", async () => {
  await page.click("#web");
  await heard(["https://example.com/"]);
  await page.click("#web", { button: "middle" });
  await page.frameLocator("iframe").getByText("in a mail").click();
  await page.evaluate("window.open('mailto:a@b.test')");
  await page.evaluate("location.href = 'https://example.net/'");
  await heard([
    "https://example.com/",
    "https://example.com/",
    "https://example.org/mail",
    "mailto:a@b.test",
    "https://example.net/",
  ]);
  await page.click("#lost", { modifiers: ["Control"] });
  await page.click("#tasks");
  await page.waitForURL("http://localhost/#/tasks");
  await shell.window.navigate("#/sms");
  await page.waitForURL("http://localhost/#/sms");
  expect(await page.title()).toBe("answer to question");
  expect(browser.contexts()[0]?.pages()).toHaveLength(1);
});

test("the page can use only the microphone and the clipboard", async () => {
  const state = (name: string) =>
    page.evaluate(`navigator.permissions.query({ name: "${name}" }).then((p) => p.state)`);
  expect(await state("microphone")).toBe("granted");
  expect(await state("geolocation")).toBe("denied");
  expect(await state("notifications")).toBe("denied");
});

test("a right-click opens a menu, and its editing commands work in the field", async () => {
  await page.click("#web", { button: "right" });
  await page.getByRole("menuitem", { name: "https://example.com/" }).waitFor();
  await page.keyboard.press("Escape");
  await page.click("input", { clickCount: 2 });
  await page.click("input", { button: "right" });
  await page.getByRole("menuitem", { name: /^true (typed|text)$/ }).click();
  await expect
    .poll(() => page.evaluate("document.querySelector('input').selectionEnd"))
    .toBe("typed text".length);
  expect(await page.getByRole("menuitem").count()).toBe(0);
});

test("only messages of the softphone are logged", async () => {
  await page.evaluate("console.log('anna@shop.test'); console.warn('[voice] ready', 5)");
  await heard(["[voice] ready 5"]);
});

test("files are opened by their real path", async () => {
  const path = join(folder, "page/app.js");
  // Playwright's own function would upload a copy without a path.
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Page.enable");
  await devtools.send("Page.setInterceptFileChooserDialog", { enabled: true });
  devtools.once("Page.fileChooserOpened", ({ backendNodeId }) =>
    devtools.send("DOM.setFileInputFiles", { files: [path], backendNodeId }),
  );
  expect(await shell.chooseFiles({ extensions: ["js"] })).toEqual([path]);
});

test("prints a document without running its scripts", async () => {
  const pdf = await shell.printToPdf("<h1>One</h1><script>while (true);</script>");
  expect(Buffer.from(pdf).toString("latin1")).toMatch(/^%PDF-/);
});

test("closing hides or closes the window, and a reload asks nothing", async () => {
  // Without this listener, Playwright would answer the dialog itself.
  page.on("dialog", () => {});
  await page.fill("input", "unsaved");
  await page.close({ runBeforeUnload: true });
  await page.waitForTimeout(300);
  expect(await page.inputValue("input")).toBe("unsaved");
  closing = "close";
  await page.reload();
  expect(asked).toEqual([]);
  await page.close({ runBeforeUnload: true });
  await heard(["closed"]);
  expect(shell.window.isOpen).toBe(false);
});
