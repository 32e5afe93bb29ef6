/** The folder in which our own browser keeps what it needs. */
import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readlinkSync,
  writeFileSync,
} from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";

/** Answers the profile's folder: for this once another one, where nothing can be written. */
export function prepareProfile(wanted: string): string {
  try {
    return prepare(wanted);
  } catch {
    return prepare(mkdtempSync(join(tmpdir(), "halvery-window-")));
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
