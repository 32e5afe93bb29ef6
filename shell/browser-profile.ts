/** The folders in which the browsers that we start keep what they need. */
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

const STARTS_SNAP = /\/snap\/bin\/([\w-]+)/;
/** Bytes. A script is shorter, and every browser longer. */
const LONGEST_SCRIPT = 64 * 1024;

/**
 * The only folder where a browser from a snap package, such as Ubuntu's Chromium, can write and everybody else can read:
 * it sees no hidden folders of the user, and has a folder for temporary files of its own. Null for all other browsers.
 */
export function snapFolder(executable: string, home = homedir()): string | null {
  const [, name] = STARTS_SNAP.exec(executable) ?? STARTS_SNAP.exec(scriptOf(executable)) ?? [];
  return name ? join(home, "snap", name, "common") : null;
}

/** Ubuntu's `/usr/bin/chromium-browser` is a script that starts the snap. */
function scriptOf(executable: string): string {
  try {
    return statSync(executable).size > LONGEST_SCRIPT ? "" : readFileSync(executable, "latin1");
  } catch {
    // It may be started, but not read.
    return "";
  }
}

/** The profile of the window. Each data folder has its own. */
export function windowProfile(executable: string, dataDir: string, home?: string): string {
  const snap = snapFolder(executable, home);
  if (!snap) return join(dataDir, "window");
  return join(snap, `halvery-${createHash("sha256").update(dataDir).digest("hex").slice(0, 16)}`);
}

/** A new folder for one use, to be deleted when the browser has ended. */
export function temporaryProfile(executable: string, use: string): string {
  const folder = snapFolder(executable) ?? tmpdir();
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return mkdtempSync(join(folder, `halvery-${use}-`));
}

/** Answers the profile's folder: for this once another one, where nothing can be written. */
export function prepareProfile(executable: string, wanted: string): string {
  try {
    return prepare(wanted);
  } catch {
    return prepare(temporaryProfile(executable, "window"));
  }
}

/** What a browser offers around its pages would only confuse here. */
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

/** Nobody else uses this profile, so its browser has lost its program. On Windows none is left behind. */
export function endForgotten(profile: string): void {
  try {
    const holder = readlinkSync(join(profile, "SingletonLock"));
    const start = `${hostname()}-`;
    if (holder.startsWith(start)) process.kill(Number(holder.slice(start.length)));
  } catch {
    // It has just ended.
  }
}
