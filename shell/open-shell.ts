import { createWindow, type ShellWindow, type WindowOptions } from "./app-window.ts";
import { openCredentials } from "./credentials.ts";
import { connectDesktopBus } from "./desktop-bus.ts";
import { dialogsInFolder, dialogsOfBrowser } from "./file-dialogs.ts";
import { openNotifications } from "./notifications.ts";
import { hasDisplay, type PageBrowser } from "./page-browser.ts";
import { PAGE_SCRIPT, pageScript } from "./page-script.ts";
import { type BridgeEnd, listenToPages, SHELL_SOCKET } from "./page-sockets.ts";
import { filesFrom, filesOfServer } from "./page-source.ts";
import { dialogsOfDesktop } from "./portal-dialogs.ts";
import { printToPdf } from "./print.ts";
import type { Shell } from "./shell.ts";
import { openWithSystem, showFile } from "./system-open.ts";
import { showTray, type Tray } from "./tray.ts";

export interface ShellOptions extends WindowOptions {
  pageBrowser: PageBrowser;
  /** Returns the folder of built files, or the address of a development server. */
  page(): string | Promise<string>;
  contentSecurityPolicy: string;
  /** A PNG file for notifications. */
  icon: string;

  /** The path of the socket to the main process. */
  bridgePath: string;
  connect(send: (frame: Uint8Array) => void): BridgeEnd;
  /** Can answer a request of the page before its files are searched. */
  handle(request: Request): Promise<Response | null>;
}

export async function openShell(options: ShellOptions): Promise<Shell> {
  const { env } = process;
  const { executable, pagePort, browser } = options.pageBrowser;
  const display = hasDisplay();

  const pages = listenToPages({
    bridgePath: options.bridgePath,
    connect: options.connect,
    onMessage: (message) => window.onMessage(message),
  });
  const dialogs = env.HALVERY_DIALOG_DIR
    ? dialogsInFolder(env.HALVERY_DIALOG_DIR)
    : dialogsOfBrowser(pages.tell, () => window.own);

  const page = await options.page();
  // The server's libraries load while the browser starts.
  const { servePage } = await import("./page-server.ts");
  const server = servePage({
    pagePort,
    source: /^https?:/.test(page) ? filesOfServer(page) : filesFrom(page),
    contentSecurityPolicy: options.contentSecurityPolicy,
    sockets: pages.byPath,
    handle: async (request) =>
      (await options.handle(request)) ??
      (await dialogs.handle(request)) ??
      (await script(request, options.development)),
  });

  const window: ShellWindow = createWindow(options, { browser, server, pages });

  const [bus, credentials] = await Promise.all([
    connectDesktopBus(),
    openCredentials(env.HALVERY_TEST_KEY),
  ]);
  const hasDialogs = display && env.HALVERY_HEADLESS !== "1" && !env.HALVERY_DIALOG_DIR;
  const fileDialogs = bus && hasDialogs ? dialogsOfDesktop(bus, dialogs) : dialogs;
  let tray: Tray | null = null;
  let browserVersion = "unknown";
  browser.current.then((started) => {
    browserVersion = started?.version ?? browserVersion;
  });

  return {
    window,
    credentials,
    notifications: await openNotifications(bus, options.icon),
    async showTray(wanted) {
      tray = bus && (await showTray(bus, wanted));
    },
    get inTray() {
      return tray?.shown ?? false;
    },
    async openExternal(url) {
      if (display) return openWithSystem(url);
      // The ordinary browser can show the page, but opens no files for it.
      if (url.startsWith("file:")) throw new Error("Without a display no program can open a file.");
      pages.tell({ newTab: url });
    },
    async showInFolder(path) {
      if (!display) throw new Error("Without a display no folder can be shown.");
      await showFile(path, bus);
    },
    saveAs: fileDialogs.saveAs,
    chooseFiles: fileDialogs.chooseFiles,
    async printToPdf(html, print) {
      if (!executable) throw new Error("PDF files need Chromium, Chrome or Edge on this computer.");
      return printToPdf(executable, html, print);
    },
    get browserVersion() {
      return browserVersion;
    },
    async close() {
      await browser.close();
      await Promise.all([server.close(), dialogs.close()]);
      bus?.close();
    },
  };
}

async function script(request: Request, development: boolean): Promise<Response | null> {
  const { pathname, port } = new URL(request.url);
  if (pathname !== PAGE_SCRIPT) return null;
  // Only our own window uses an address without a port.
  const setting = { ownWindow: port === "", development, socketPath: SHELL_SOCKET };
  return new Response(await pageScript(setting), {
    headers: { "content-type": "text/javascript; charset=utf-8", "cache-control": "no-store" },
  });
}
