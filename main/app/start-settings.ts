/**
 * Stores the environment variables of the last start by hand, and uses them for starts from the menu or by a link.
 * Otherwise these could open the records of another service.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { dataFolder } from "./data-folder.ts";

/** All settings except those for tests. */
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
    // The program itself shows this error.
  }
}

/** Variables that are set already stay. */
export function restoreStartSettings({ env } = process): void {
  const { PATH, ...settings } = readStartSettings();
  Object.assign(env, { ...settings, ...env });
  // Adds the folders where npm and the browser are.
  if (PATH) env.PATH = env.PATH ? `${env.PATH}${delimiter}${PATH}` : PATH;
}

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
