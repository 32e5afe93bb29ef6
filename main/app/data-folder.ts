/** Where this user's data lies on this computer. */
import { accessSync, constants, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { cannotWrite } from "../store/db.ts";

export function dataFolder(): string {
  const { env, platform } = process;
  if (env.HALVERY_DATA_DIR) return resolve(env.HALVERY_DATA_DIR);
  if (platform === "darwin") return join(homedir(), "Library/Application Support/Halvery");
  if (platform === "win32") return join(env.APPDATA ?? homedir(), "Halvery");
  return join(env.XDG_DATA_HOME || join(homedir(), ".local/share"), "halvery");
}

/** Throws with a text for the user when nothing can be written there. */
export function openDataFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
  } catch (cause) {
    throw cannotWrite(folder, cause);
  }
}
