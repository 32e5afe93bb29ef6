/** Starts the browser that shows the window, and opens the port where it finds the page. */
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startBrowser } from "./browser.ts";
import { windowProfile } from "./browser-profile.ts";
import { findBrowser } from "./find-browser.ts";
import { openPagePort, type PagePort } from "./page-port.ts";
import { type RestartableBrowser, startRestartable } from "./restartable-browser.ts";

export interface PageBrowserOptions {
  dataDir: string;
  /** The browser's permissions that the page gets. */
  permissions: string[];
}

export interface PageBrowser {
  /** Null if no browser is installed. */
  readonly executable: string | null;
  readonly pagePort: PagePort;
  readonly browser: RestartableBrowser;
}

/** Ordinary browsers store data by host name and port, so both stay the same if possible. */
const DEFAULT_PORT = 41780;
const NAME_FILE = "page-name";

/** The name is random, so that no other program on this computer can guess it. */
function hostName(dataDir: string): string {
  const file = join(dataDir, NAME_FILE);
  const name = randomBytes(10).toString("hex");
  try {
    const storedName = existsSync(file) ? readFileSync(file, "utf8") : "";
    if (/^[0-9a-f]{20}$/.test(storedName)) return storedName;
    mkdirSync(dataDir, { recursive: true });
    writeFileSync(file, name, { mode: 0o600 });
  } catch {
    // The program tells the user later that the folder can't be written.
  }
  return name;
}

/** Whether windows and dialogs of the system can be shown. */
export const hasDisplay = (): boolean =>
  process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Returns before the browser has started. */
export async function startPageBrowser(options: PageBrowserOptions): Promise<PageBrowser> {
  const { env } = process;
  const headless = env.HALVERY_HEADLESS === "1";
  const executable = findBrowser();
  const drawsWindow = executable !== null && (headless || hasDisplay());
  // If our window fails, the user can still open the page in an ordinary browser.
  const pagePort = await openPagePort(hostName(options.dataDir), DEFAULT_PORT);
  const browser = startRestartable(async () => {
    if (!drawsWindow) return null;
    return startBrowser({
      executable,
      profile: windowProfile(executable, options.dataDir),
      headless,
      devtoolsPort: env.HALVERY_DEVTOOLS_PORT,
      permissions: options.permissions,
      pagePort,
    }).catch((error: Error) => {
      console.error(`[shell] ${executable} can't draw the window:`, error.message);
      return null;
    });
  });
  return { executable, pagePort, browser };
}
