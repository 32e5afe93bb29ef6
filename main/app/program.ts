/**
 * Starts and ends the program. The order matters: crm.db must be open before a handler uses it, and all handlers must
 * be registered before the page opens.
 */
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { notify } from "../../bridge/contract/desktop.ts";
import { BRIDGE_PATH } from "../../bridge/messages.ts";
import { openShell, type ShellOptions } from "../../shell/open-shell.ts";
import type { PageBrowser } from "../../shell/page-browser.ts";
import { LATE_SCRIPT } from "../../shell/page-script.ts";
import type { AppWindow, Shell } from "../../shell/shell.ts";
import { requestService } from "../account/request.ts";
import { startAccountService, stopAccountService } from "../account/service-process.ts";
import { setSessionFolder } from "../account/session.ts";
import { connectPage, createEndpoint, serve } from "../ipc/endpoint.ts";
import { initDb, openDataFolder } from "../store/db.ts";
import { contentPolicy } from "./content-policy.ts";
import { failurePage } from "./failure-page.ts";
import { notifyIncomingCall } from "./notices.ts";
import { forwardPageRequest } from "./page-requests.ts";
import { isInCall, mayQuit, setCall } from "./quitting.ts";
import { registerRestart, restartIfRequested } from "./restart.ts";
import { startBackgroundTimers } from "./timers.ts";
import { onCloseWindow, setupTray } from "./tray.ts";
import { contextMenu, isExternalLink } from "./window-policy.ts";

/** Enough to store the last changes. A browser that hangs ends after this process. */
const SHUTDOWN_TIMEOUT_MS = 10_000;

const script = (text: string) =>
  new Response(text, {
    headers: { "content-type": "text/javascript", "cache-control": "no-store" },
  });

export const ICONS = join(import.meta.dirname, "icons");

export interface ProgramOptions {
  folder: string;
  pageBrowser: PageBrowser;
  development: boolean;
  command: string[];
  page: ShellOptions["page"];
  service?: () => string;
}

export interface Program {
  readonly window: AppWindow;
  readonly isEnding: boolean;
}

/** If the start fails, the window shows the error, and closing it ends the program. */
export async function startProgram(options: ProgramOptions): Promise<Program> {
  const { folder, development, page } = options;
  const diagnostics = development || process.env.HALVERY_DIAG_LOGS === "1";
  // Users only see messages for them in the terminal.
  if (!diagnostics) console.debug = () => {};
  const endpoint = createEndpoint();
  let stopTimers = () => {};
  let ending = false;
  let failure: string | undefined;
  const fail = (error: Error) => {
    failure = error.message;
    console.error(failure);
  };
  async function startService(): Promise<void> {
    openDataFolder(folder);
    await startAccountService(join(folder, "service"), options.service);
    // The first request is the slowest, so send one before the page does.
    requestService("/ways-in").catch(() => {});
  }
  const service = startService().catch(fail);

  const shell: Shell = await openShell({
    pageBrowser: options.pageBrowser,
    page,
    development,
    width: 1440,
    height: 900,
    icon: join(ICONS, "icon-256.png"),
    contentSecurityPolicy: contentPolicy(development),
    bridgePath: BRIDGE_PATH,
    connect: (send) => connectPage(endpoint, send),
    async handle(request) {
      const { pathname } = new URL(request.url);
      if (pathname === "/" && failure !== undefined) return failurePage(failure);
      if (pathname !== LATE_SCRIPT) return forwardPageRequest(request);
      // The page is shown while the service is still starting. This script reloads it if the service can't start.
      await service;
      return script(failure === undefined ? "" : "location.reload()");
    },
    onClose() {
      if (isInCall()) return "hide";
      return failure === undefined ? onCloseWindow(shell) : "close";
    },
    onClosed() {
      if (process.platform !== "darwin" || failure !== undefined) quit();
      else stopTimers();
    },
    onLink(url) {
      if (isExternalLink(url)) shell.openExternal(url).catch(() => {});
    },
    contextMenu: (target) => contextMenu(target, development),
    onPageLog: (text) => console.debug("[renderer]", text),
  });

  async function quit(): Promise<void> {
    if (ending || !(await mayQuit(shell))) return;
    ending = true;
    stopTimers();
    const ended = Promise.allSettled([stopAccountService(), shell.close()]);
    await Promise.race([ended, pause(SHUTDOWN_TIMEOUT_MS)]);
    restartIfRequested(options.command);
    process.exit(failure === undefined ? 0 : 1);
  }
  for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, quit);
  // When the terminal is closed, a window continues. Without a window, the program ends.
  process.on("SIGHUP", () => shell.window.isOpen || quit());
  const program: Program = {
    window: shell.window,
    get isEnding() {
      return ending;
    },
  };

  try {
    if (failure === undefined) initDb(folder, diagnostics);
    setSessionFolder(folder, shell.credentials);
    const { registerAllHandlers } = await import("../ipc/index.ts");
    registerAllHandlers(endpoint, shell);
    serve(endpoint, notify, {
      incomingCall: (caller) => notifyIncomingCall(shell, caller),
      inCall: setCall,
    });
    registerRestart(endpoint, quit);
  } catch (error) {
    fail(error as Error);
  }
  await shell.window.open();
  await service;
  if (failure !== undefined) {
    if (!shell.window.isOpen) await quit();
    return program;
  }
  await setupTray(shell, join(ICONS, "icon-32.png"), quit);
  stopTimers = startBackgroundTimers(shell);
  return program;
}
