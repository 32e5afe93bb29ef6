/**
 * The program's entry: the first start runs it, each further one hands its arguments over and ends.
 *
 * Settings, all of them optional:
 *
 *   HV_WORKER_API_URL             the account service of a company; else this program starts its own
 *   HALVERY_DATA_DIR              where this user's data lies; else in the system's place for it
 *   HALVERY_BROWSER               the browser that draws the window
 *   HALVERY_SITE                  the product site, which knows of newer versions
 *   HALVERY_BUG_REPORT_ENDPOINT   who takes what Help & feedback sends
 *   HALVERY_SUPPORT_EMAIL         whom users write to for help
 *   HALVERY_DIAG_LOGS=1           prints what helps developers, as `npm run dev` does
 *
 * For tests:
 *
 *   HALVERY_HEADLESS=1            a window without a display
 *   HALVERY_DEVTOOLS_PORT         where its page can be driven; 0 for any port, then named in the data's window folder
 *   HALVERY_DIALOG_DIR            no dialogs: files are saved there, and opened from its folder "open"
 *   HALVERY_TEST_KEY              stands in for the system's key store
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { encodeFrame } from "../../bridge/frame.ts";
import type { PushMessage } from "../../bridge/messages.ts";
import { hasDisplay, startDrawing } from "../../shell/drawing.ts";
import { registerLinkScheme } from "../../shell/link-scheme.ts";
import type { AppWindow } from "../../shell/shell.ts";
import { claimInstance } from "../../shell/single-instance.ts";
import { openWithSystem } from "../../shell/system-open.ts";
import { dataFolder } from "./data-folder.ts";
import { installFatalGuards } from "./fatal-guard.ts";
import { WINDOW_PERMISSIONS } from "./window-policy.ts";

export interface RunOptions {
  /** Has developer tools and reads a `.env` file. */
  development: boolean;
  /** What starts the program from elsewhere; the system puts a link behind it. */
  command: string[];
  args: string[];
  /** Names the state of the sources. Without it, nobody is asked to begin anew when they have changed. */
  version?(): string;
  /** Tells a failure where there is no terminal. */
  tell?(failure: string): Promise<void>;
  /** Called once it is sure that this start is the first. */
  prepare(): void | Promise<void>;
  /** Answers the page's folder, or its server's address. Asked while the browser starts. */
  page(): string | Promise<string>;
  /** Answers the file that starts the account service; else its sources do. */
  service?(): string;
}

const SCHEME = "halvery-v2";

export async function run(options: RunOptions): Promise<void> {
  try {
    await start(options);
  } catch (error) {
    const { message } = error as Error;
    console.error(message);
    await options.tell?.(message);
    // Some part of the program may be up already.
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
    const { markOfStart } = await import("./restart.ts");
    return [markOfStart(version()), ...args];
  });
  if (!instance.first) return console.log(instance.answer);
  installFatalGuards();
  await prepare();
  const drawing = await startDrawing({ dataDir: folder, permissions: WINDOW_PERMISSIONS });
  // Loaded while the browser starts, which takes longest.
  const { ICONS, startProgram } = await import("./program.ts");
  const { callOffQuitting } = await import("./last-work.ts");
  const { compareStart, markOfStart } = await import("./restart.ts");
  // A test must not change the user's desktop.
  if (!process.env.HALVERY_DATA_DIR) {
    const icon = join(ICONS, "icon-256.png");
    registerLinkScheme({ scheme: SCHEME, name: "Halvery", icon, command }).catch(() => {});
  }

  const program = await startProgram({
    folder,
    drawing,
    development,
    command,
    page,
    service,
  });
  const { window } = program;
  const mark = markOfStart(version());
  const place = whereToLook(window);
  if (place) console.log(place);
  instance.onFurtherStart(async (given) => {
    callOffQuitting();
    if (program.isEnding) return null;
    const differs = compareStart(mark, given);
    if (!window.isOpen) await window.open();
    await window.show();
    const link = given.find((arg) => arg.startsWith(`${SCHEME}://`));
    const push: PushMessage = { push: "auth:protocolCallback", args: [link] };
    if (link) window.push(encodeFrame(push));
    const changeOver = ", as it was before. Its window offers to start it anew.";
    return whereToLook(window) ?? `Halvery is open already${differs ? changeOver : "."}`;
  });
}

/** Null when there is a window to look at. */
function whereToLook(window: AppWindow): string | null {
  const link = window.link();
  // Where there is a display, some other browser may be all that is missing.
  if (link && hasDisplay()) openWithSystem(link).catch(() => {});
  const text =
    "There is no window here. Open Halvery in a browser of this computer, once, with this link:";
  return link && `${text}\n${link}`;
}
