import { homedir } from "node:os";
import { join, resolve } from "node:path";

export function dataFolder(): string {
  const { env, platform } = process;
  if (env.HALVERY_DATA_DIR) return resolve(env.HALVERY_DATA_DIR);
  if (platform === "darwin") return join(homedir(), "Library/Application Support/Halvery");
  if (platform === "win32") return join(env.APPDATA ?? homedir(), "Halvery");
  return join(env.XDG_DATA_HOME || join(homedir(), ".local/share"), "halvery");
}
