/**
 * Starts the program. If it is running already, the new process passes its arguments to that one and ends.
 *
 * Settings, all of them optional:
 *
 *   HV_WORKER_API_URL             the account service of a company; without it, the program starts its own
 *   HALVERY_DATA_DIR              the folder for this user's data; without it, the usual one of the system
 *   HALVERY_BROWSER               the browser that draws the window
 *   HALVERY_SITE                  the product site, where the program looks for newer versions
 *   HALVERY_BUG_REPORT_ENDPOINT   the address for reports from Help & feedback
 *   HALVERY_SUPPORT_EMAIL         the email address at which users get help
 *   HALVERY_DIAG_LOGS=1           prints logs for developers, as `npm run dev` does
 *
 * For tests:
 *
 *   HALVERY_HEADLESS=1            runs the window without a display
 *   HALVERY_DEVTOOLS_PORT         the port for tests to control the page; 0 for any, then stored in the window profile
 *   HALVERY_DIALOG_DIR            shows no dialogs: saves files in this folder, and opens them from its folder "open"
 *   HALVERY_TEST_KEY              replaces the system's credential store
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { encodeFrame } from "../../bridge/frame.ts";
import type { PushMessage } from "../../bridge/messages.ts";
import { registerLinkScheme } from "../../shell/link-scheme.ts";
import { hasDisplay, startPageBrowser } from "../../shell/page-browser.ts";
import type { AppWindow } from "../../shell/shell.ts";
import { claimInstance } from "../../shell/single-instance.ts";
import { openWithSystem } from "../../shell/system-open.ts";
import { dataFolder } from "./data-folder.ts";
import { installFatalGuards } from "./fatal-guard.ts";
import { WINDOW_PERMISSIONS } from "./window-policy.ts";

export interface RunOptions {
  /** Adds developer tools, and reads a `.env` file. */
  development: boolean;
  /** Starts the program from the menu and from links. The system adds the link as the last argument. */
  command: string[];
  args: string[];
  /** Names the present sources, so that the window offers a restart after an update. */
  version?(): string;
  showFailure?(failure: string): Promise<void>;
  /** Doesn't run if the program is open already. */
  prepare(): void | Promise<void>;
  /** The page's folder, or the address of its server. */
  page(): string | Promise<string>;
  /** The file that starts the account service, by default its source. */
  service?(): string;
}

const SCHEME = "halvery-v2";

export async function run(options: RunOptions): Promise<void> {
  try {
    await start(options);
  } catch (error) {
    const { message } = error as Error;
    console.error(message);
    await options.showFailure?.(message);
    // Also ends parts that are running already.
    process.exit(1);
  }
}

async function start({
  development,
  command,
  args,
  prepare,
  page,
  service,
  version = () => "",
}: RunOptions): Promise<void> {
  if (development && existsSync(".env")) process.loadEnvFile();
  const folder = dataFolder();
  const instance = await claimInstance(folder, async () => {
    const { startMark } = await import("./restart.ts");
    return [startMark(version()), ...args];
  });
  if (!instance.first) return console.log(instance.answer);
  installFatalGuards();
  await prepare();
  const pageBrowser = await startPageBrowser({ dataDir: folder, permissions: WINDOW_PERMISSIONS });
  // Load these modules while the browser starts, because that takes longest.
  const { ICONS, startProgram } = await import("./program.ts");
  const { cancelQuitting } = await import("./quitting.ts");
  const { compareStart, startMark } = await import("./restart.ts");
  // A test must not change the user's desktop.
  if (!process.env.HALVERY_DATA_DIR) {
    const icon = join(ICONS, "icon-256.png");
    registerLinkScheme({ scheme: SCHEME, name: "Halvery", icon, command }).catch(() => {});
  }

  const program = await startProgram({
    folder,
    pageBrowser,
    development,
    command,
    page,
    service,
  });
  const { window } = program;
  const mark = startMark(version());
  const linkText = linkIfNoWindow(window);
  if (linkText) console.log(linkText);
  instance.onSecondStart(async (newArgs) => {
    cancelQuitting();
    if (program.isEnding) return null;
    const differs = compareStart(mark, newArgs);
    if (!window.isOpen) await window.open();
    await window.show();
    const link = newArgs.find((arg) => arg.startsWith(`${SCHEME}://`));
    const push: PushMessage = { push: "auth:protocolCallback", args: [link] };
    if (link) window.push(encodeFrame(push));
    const restartHint = ", as it was before. Its window offers to start it anew.";
    return linkIfNoWindow(window) ?? `Halvery is open already${differs ? restartHint : "."}`;
  });
}

/** Returns null if there is a window. */
function linkIfNoWindow(window: AppWindow): string | null {
  const link = window.link();
  // Probably only a supported browser is missing, so open the link in the default one.
  if (link && hasDisplay()) openWithSystem(link).catch(() => {});
  const text =
    "There is no window here. Open Halvery in a browser of this computer, once, with this link:";
  return link && `${text}\n${link}`;
}
