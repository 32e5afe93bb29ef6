/** Starts the browser that shows the window, and opens the port where it finds the page. */
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { startBrowser } from "./browser.ts";
import { windowProfile } from "./browser-profile.ts";
import { type Door, openDoor } from "./door.ts";
import { findBrowser } from "./find-browser.ts";
import { type KeptBrowser, keepBrowser } from "./kept-browser.ts";

export interface DrawingOptions {
  dataDir: string;
  /** The browser's permissions that the page gets. */
  permissions: string[];
}

export interface Drawing {
  /** Null if no browser is installed. */
  readonly executable: string | null;
  readonly door: Door;
  readonly browser: KeptBrowser;
}

/** Ordinary browsers store data by host name and port, so both stay the same if possible. */
const USUAL_PORT = 41780;
const USUAL_NAME = "page-name";

/** The name is random, so that no other program on this computer can guess it. */
function usualName(dataDir: string): string {
  const file = join(dataDir, USUAL_NAME);
  const name = randomBytes(10).toString("hex");
  try {
    const known = existsSync(file) ? readFileSync(file, "utf8") : "";
    if (/^[0-9a-f]{20}$/.test(known)) return known;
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
export async function startDrawing(options: DrawingOptions): Promise<Drawing> {
  const { env } = process;
  const headless = env.HALVERY_HEADLESS === "1";
  const executable = findBrowser();
  const drawsWindow = executable !== null && (headless || hasDisplay());
  // If our window fails, the user can still open the page in an ordinary browser.
  const door = await openDoor(usualName(options.dataDir), USUAL_PORT);
  const browser = keepBrowser(async () => {
    if (!drawsWindow) return null;
    return startBrowser({
      executable,
      profile: windowProfile(executable, options.dataDir),
      headless,
      devtoolsPort: env.HALVERY_DEVTOOLS_PORT,
      permissions: options.permissions,
      door,
    }).catch((error: Error) => {
      console.error(`[shell] ${executable} can't draw the window:`, error.message);
      return null;
    });
  });
  return { executable, door, browser };
}
