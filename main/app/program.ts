/**
 * Starts the program and ends it. The order counts: the store is open before a handler can ask for it, and every
 * handler is there before the page is.
 */
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { notify } from "../../bridge/contract/desktop.ts";
import { BRIDGE_PATH } from "../../bridge/messages.ts";
import type { Drawing } from "../../shell/drawing.ts";
import { openShell, type ShellOptions } from "../../shell/open-shell.ts";
import { LATE_SCRIPT } from "../../shell/page-script.ts";
import type { AppWindow, Shell } from "../../shell/shell.ts";
import { requestService } from "../account/request.ts";
import { startAccountService, stopAccountService } from "../account/service-process.ts";
import { openSession } from "../account/session.ts";
import { connectPage, createEndpoint, serve } from "../ipc/endpoint.ts";
import { initDb, openDataFolder } from "../store/db.ts";
import { contentPolicy } from "./content-policy.ts";
import { failurePage } from "./failure-page.ts";
import { isInCall, mayQuit, noteCall } from "./last-work.ts";
import { notifyIncomingCall } from "./notices.ts";
import { passOn } from "./page-requests.ts";
import { beginAnew, registerRestart } from "./restart.ts";
import { startBackgroundTimers } from "./timers.ts";
import { onCloseWindow, setupTray } from "./tray.ts";
import { contextMenu, isExternalLink } from "./window-policy.ts";

/** For what must still be written; a browser that hangs ends once this process has. */
const LAST_WORK = 10_000;

const script = (text: string) =>
  new Response(text, {
    headers: { "content-type": "text/javascript", "cache-control": "no-store" },
  });

export const ICONS = join(import.meta.dirname, "icons");

export interface ProgramOptions {
  /** Where this user's data lies. */
  folder: string;
  drawing: Drawing;
  development: boolean;
  /** Starts the program from elsewhere. */
  command: string[];
  page: ShellOptions["page"];
  service?: () => string;
}

export interface Program {
  readonly window: AppWindow;
  readonly isEnding: boolean;
}

/** A failure is shown in the window, and the program ends with it. */
export async function startProgram(options: ProgramOptions): Promise<Program> {
  const { folder, development, page } = options;
  const diagnostics = development || process.env.HALVERY_DIAG_LOGS === "1";
  // Whoever starts the program in a terminal reads what concerns them.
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
    // The first request takes several times as long as others, and the page has none yet.
    requestService("/ways-in").catch(() => {});
  }
  const service = startService().catch(fail);

  const shell: Shell = await openShell({
    drawing: options.drawing,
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
      if (pathname !== LATE_SCRIPT) return passOn(request);
      // The page is there while the service still starts.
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
    await Promise.race([ended, pause(LAST_WORK)]);
    beginAnew(options.command);
    process.exit(failure === undefined ? 0 : 1);
  }
  for (const signal of ["SIGINT", "SIGTERM"] as const) process.on(signal, quit);
  // The terminal has closed. A window and its reminders live on; without one, the terminal was all there was to see.
  process.on("SIGHUP", () => shell.window.isOpen || quit());
  const program: Program = {
    window: shell.window,
    get isEnding() {
      return ending;
    },
  };

  try {
    if (failure === undefined) initDb(folder, diagnostics);
    openSession(folder, shell.credentials);
    // Loaded while the browser and the service start.
    const { registerAllHandlers } = await import("../ipc/index.ts");
    registerAllHandlers(endpoint, shell);
    serve(endpoint, notify, {
      incomingCall: (caller) => notifyIncomingCall(shell, caller),
      inCall: noteCall,
    });
    registerRestart(endpoint, quit);
  } catch (error) {
    fail(error as Error);
  }
  await shell.window.open();
  await service;
  if (failure !== undefined) {
    // Without a window, the output has told everything.
    if (!shell.window.isOpen) await quit();
    return program;
  }
  await setupTray(shell, join(ICONS, "icon-32.png"), quit);
  stopTimers = startBackgroundTimers(shell);
  return program;
}
