/** The life of the program: its start in a fixed order, further starts, and its end. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { notify } from "../../bridge/contract/desktop.ts";
import { decodeFrame, encodeFrame } from "../../bridge/frame.ts";
import { BRIDGE_PATH, type PushMessage, type RequestMessage } from "../../bridge/messages.ts";
import { registerLinkScheme } from "../../shell/link-scheme.ts";
import { openShell } from "../../shell/open-shell.ts";
import type { Shell } from "../../shell/shell.ts";
import { claimInstance } from "../../shell/single-instance.ts";
import { startAccountService, stopAccountService } from "../account/service-process.ts";
import { openSession } from "../account/session.ts";
import { answer, createEndpoint, serve } from "../ipc/endpoint.ts";
import { registerAllHandlers } from "../ipc/index.ts";
import { initDb } from "../store/db.ts";
import { contentPolicy } from "./content-policy.ts";
import { dataFolder } from "./data-folder.ts";
import { failurePage } from "./failure-page.ts";
import { installFatalGuards } from "./fatal-guard.ts";
import { notifyIncomingCall } from "./notices.ts";
import { passOn } from "./page-requests.ts";
import { startBackgroundTimers } from "./timers.ts";
import { onCloseWindow, setupTray } from "./tray.ts";
import { contextMenu, isExternalLink, WINDOW_PERMISSIONS } from "./window-policy.ts";

export interface ProgramOptions {
  /** Has developer tools and reads a `.env` file. */
  development: boolean;
  /** What starts the program from elsewhere; the system puts a link behind it. */
  command: string[];
  args: string[];
  /** Called once it is sure that this start is the first. Answers the page's folder, or its server's address. */
  preparePage(): string | Promise<string>;
}

const SCHEME = "halvery-v2";
const ICONS = join(import.meta.dirname, "icons");

export async function run(options: ProgramOptions): Promise<void> {
  const { development } = options;
  if (development && existsSync(".env")) process.loadEnvFile();
  const folder = dataFolder();
  const instance = await claimInstance(folder, options.args);
  if (!instance.first) return console.log(instance.answer);
  installFatalGuards();
  // A test must not change the user's desktop.
  if (!process.env.HALVERY_DATA_DIR) {
    const link = { scheme: SCHEME, name: "Halvery", icon: join(ICONS, "icon-256.png") };
    registerLinkScheme({ ...link, command: options.command }).catch(() => {});
  }

  const page = await options.preparePage();
  const endpoint = createEndpoint();
  let stopTimers = () => {};
  let ending = false;
  let failure: string | undefined;
  const fail = (error: Error) => {
    failure = error.message;
    console.error(failure);
  };
  const service = startAccountService(join(folder, "service")).catch(fail);

  const shell: Shell = await openShell({
    dataDir: folder,
    page,
    development,
    width: 1440,
    height: 900,
    icon: join(ICONS, "icon-256.png"),
    permissions: WINDOW_PERMISSIONS,
    contentSecurityPolicy: contentPolicy(development),
    bridgePath: BRIDGE_PATH,
    answer: (frame) => answer(endpoint, decodeFrame(frame) as RequestMessage),
    async handle(request) {
      if (new URL(request.url).pathname !== "/") return passOn(request);
      // The service starts beside the window; only the page waits for it.
      await service;
      return failure === undefined ? null : failurePage(failure);
    },
    onClose: () => (failure === undefined ? onCloseWindow(shell) : "close"),
    onClosed() {
      stopTimers();
      if (process.platform !== "darwin") quit();
    },
    onLink(url) {
      if (isExternalLink(url)) shell.openExternal(url).catch(() => {});
    },
    contextMenu: (target) => contextMenu(target, development),
    onPageLog: (text) => console.log("[renderer]", text),
  });

  async function quit(): Promise<void> {
    if (ending) return;
    ending = true;
    stopTimers();
    await Promise.allSettled([stopAccountService(), shell.close()]);
    process.exit(failure === undefined ? 0 : 1);
  }
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, quit);

  try {
    initDb(folder, development);
    openSession(folder, shell.credentials);
    registerAllHandlers(endpoint, shell);
  } catch (error) {
    fail(error as Error);
  }
  await shell.window.open();
  instance.onFurtherStart(async (args) => {
    if (!shell.window.isOpen) await shell.window.open();
    await shell.window.show();
    const callback = args.find((arg) => arg.startsWith(`${SCHEME}://`));
    const push: PushMessage = { push: "auth:protocolCallback", args: [callback] };
    if (callback) shell.window.push(encodeFrame(push));
    return whereToLook(shell) ?? "Halvery is open already.";
  });
  await service;
  if (failure !== undefined) {
    // Without a window, the output has told everything.
    if (!shell.window.isOpen) await quit();
    return;
  }
  await setupTray(shell, join(ICONS, "icon-32.png"), quit);
  serve(endpoint, notify, { incomingCall: (caller) => notifyIncomingCall(shell, caller) });
  stopTimers = startBackgroundTimers(shell);
  const place = whereToLook(shell);
  if (place) console.log(place);
}

/** Null when there is a window to look at. */
function whereToLook(shell: Shell): string | null {
  const link = shell.window.link();
  return (
    link &&
    `There is no window here. Open Halvery in a browser of this computer; this link works once:\n${link}`
  );
}
