/** The profile folders of the browsers that we start. */
import { createHash } from "node:crypto";
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { homedir, hostname, tmpdir } from "node:os";
import { join } from "node:path";

const SNAP_COMMAND = /\/snap\/bin\/([\w-]+)/;
/** Bytes. Scripts are smaller than this, browsers larger. */
const MAX_SCRIPT_BYTES = 64 * 1024;

/**
 * Returns the only folder that both we and a browser from a snap package, such as Ubuntu's Chromium, can use. Such a
 * browser can't see hidden folders or the system's temporary files. Null for all other browsers.
 */
export function snapFolder(executable: string, home = homedir()): string | null {
  const [, name] = SNAP_COMMAND.exec(executable) ?? SNAP_COMMAND.exec(scriptOf(executable)) ?? [];
  return name ? join(home, "snap", name, "common") : null;
}

/** Ubuntu's `/usr/bin/chromium-browser` is a script that starts the snap. */
function scriptOf(executable: string): string {
  try {
    return statSync(executable).size > MAX_SCRIPT_BYTES ? "" : readFileSync(executable, "latin1");
  } catch {
    // Files can be executable without being readable.
    return "";
  }
}

/** Each data folder has its own profile. */
export function windowProfile(executable: string, dataDir: string, home?: string): string {
  const snap = snapFolder(executable, home);
  if (!snap) return join(dataDir, "window");
  return join(snap, `halvery-${createHash("sha256").update(dataDir).digest("hex").slice(0, 16)}`);
}

/** Creates a folder for a single use. Delete it when the browser has ended. */
export function temporaryProfile(executable: string, use: string): string {
  const folder = snapFolder(executable) ?? tmpdir();
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return mkdtempSync(join(folder, `halvery-${use}-`));
}

/** Returns the folder of the profile. If nothing can be written there, it is a temporary one. */
export function prepareProfile(executable: string, wanted: string): string {
  try {
    return prepare(wanted);
  } catch {
    return prepare(temporaryProfile(executable, "window"));
  }
}

/** Turns off features of the browser that would confuse users, such as storing passwords. */
function prepare(profile: string): string {
  const file = join(profile, "Default/Preferences");
  if (existsSync(file)) {
    accessSync(profile, constants.W_OK);
    return profile;
  }
  mkdirSync(join(profile, "Default"), { recursive: true, mode: 0o700 });
  writeFileSync(
    file,
    JSON.stringify({
      download: { prompt_for_download: true },
      credentials_enable_service: false,
      profile: { password_manager_enabled: false },
      autofill: { profile_enabled: false, credit_card_enabled: false },
    }),
  );
  return profile;
}

/** Ends a browser that a crashed program has left behind. Windows ends them itself. */
export function endLeftoverBrowser(profile: string): void {
  try {
    const holder = readlinkSync(join(profile, "SingletonLock"));
    const start = `${hostname()}-`;
    if (holder.startsWith(start)) process.kill(Number(holder.slice(start.length)));
  } catch {
    // The browser has just ended.
  }
}
