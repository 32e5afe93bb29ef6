/** What draws the window: a browser of this computer, and the port where it finds the page. */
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
  /** What the page may use, by the browser's names. */
  permissions: string[];
}

export interface Drawing {
  /** Null where no browser is installed. */
  readonly executable: string | null;
  readonly door: Door;
  readonly browser: KeptBrowser;
}

/** An ordinary browser ties the page's local storage to name and port, so both stay the same where they can. */
const USUAL_PORT = 41780;
const USUAL_NAME = "page-name";

/** Nobody else on this computer may guess it. */
function usualName(dataDir: string): string {
  const file = join(dataDir, USUAL_NAME);
  const name = randomBytes(10).toString("hex");
  try {
    const known = existsSync(file) ? readFileSync(file, "utf8") : "";
    if (/^[0-9a-f]{20}$/.test(known)) return known;
    mkdirSync(dataDir, { recursive: true });
    writeFileSync(file, name, { mode: 0o600 });
  } catch {
    // The program tells its user that nothing can be written here.
  }
  return name;
}

/** Whether there is a place for windows and the system's dialogs. */
export const hasDisplay = (): boolean =>
  process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Answers at once, while the browser starts. */
export async function startDrawing(options: DrawingOptions): Promise<Drawing> {
  const { env } = process;
  const headless = env.HALVERY_HEADLESS === "1";
  const executable = findBrowser();
  const drawsWindow = executable !== null && (headless || hasDisplay());
  // Also where we draw the window: should the browser fail, the page opens in an ordinary one after all.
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
