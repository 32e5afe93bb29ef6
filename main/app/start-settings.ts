/**
 * Stores the settings (environment variables) with which the program was last started by hand. Starts from the menu, by
 * a link or after a restart use them, too. Without them, the program could open the records of another service.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { dataFolder } from "./data-folder.ts";

/** Matches the settings of the program and of its service, but not those for tests. */
const SETTING_NAME = /^(HV|GOOGLE|MICROSOFT|HALVERY(?!_(DATA_DIR|HEADLESS|DEVTOOLS|DIALOG|TEST)))_/;

const file = () => join(dataFolder(), "last-start.json");

export function saveStartSettings({ env } = process): void {
  const settings = Object.entries(env).filter(
    ([name]) => name === "PATH" || SETTING_NAME.test(name),
  );
  try {
    mkdirSync(dataFolder(), { recursive: true, mode: 0o700 });
    // Only the user may read the file, because it may contain passwords.
    writeFileSync(file(), JSON.stringify(Object.fromEntries(settings)), { mode: 0o600 });
  } catch {
    // If nothing can be written here, the program itself shows an error.
  }
}

/** Sets the stored settings, except those that are set already. */
export function restoreStartSettings({ env } = process): void {
  const { PATH, ...settings } = readStartSettings();
  Object.assign(env, { ...settings, ...env });
  // Adds the folders where npm and the browser are.
  if (PATH) env.PATH = env.PATH ? `${env.PATH}${delimiter}${PATH}` : PATH;
}

/** Returns the environment for the next process of the program. */
export function environmentForRestart({ env } = process): NodeJS.ProcessEnv {
  const others = Object.entries(env).filter(([name]) => !SETTING_NAME.test(name));
  return { ...Object.fromEntries(others), ...readStartSettings() };
}

function readStartSettings(): Record<string, string> {
  try {
    return JSON.parse(readFileSync(file(), "utf8"));
  } catch {
    return {};
  }
}
