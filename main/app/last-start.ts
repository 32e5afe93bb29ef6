/**
 * With which settings the program was last started by hand. Who starts it from the menu, by a link, or by the window's
 * offer to begin anew, can't give any, and would else open other records.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { dataFolder } from "./data-folder.ts";

/** Those of the program and of its service, but none that are for tests. */
const SETTING = /^(HV|GOOGLE|MICROSOFT|HALVERY(?!_(DATA_DIR|HEADLESS|DEVTOOLS|DIALOG|TEST)))_/;

const file = () => join(dataFolder(), "last-start.json");

export function rememberStart({ env } = process): void {
  const kept = Object.entries(env).filter(([name]) => name === "PATH" || SETTING.test(name));
  try {
    mkdirSync(dataFolder(), { recursive: true, mode: 0o700 });
    // It may hold passwords.
    writeFileSync(file(), JSON.stringify(Object.fromEntries(kept)), { mode: 0o600 });
  } catch {
    // The program tells its user that nothing can be written here.
  }
}

/** Takes them over, but for what the desktop itself sets. */
export function recallStart({ env } = process): void {
  const { PATH, ...settings } = lastStart();
  Object.assign(env, { ...settings, ...env });
  // Where npm and the browser were found.
  if (PATH) env.PATH = env.PATH ? `${env.PATH}${delimiter}${PATH}` : PATH;
}

/** The environment for the program that takes the place of this one. */
export function environmentAnew({ env } = process): NodeJS.ProcessEnv {
  const others = Object.entries(env).filter(([name]) => !SETTING.test(name));
  return { ...Object.fromEntries(others), ...lastStart() };
}

function lastStart(): Record<string, string> {
  try {
    return JSON.parse(readFileSync(file(), "utf8"));
  } catch {
    return {};
  }
}
