/** Opens addresses and files with the system's programs for them. */
import { spawn } from "node:child_process";
import { dirname } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { DesktopBus } from "./desktop-bus.ts";

export function openWithSystem(url: string): Promise<void> {
  if (process.platform === "darwin") return run("open", [url]);
  if (process.platform === "win32") {
    return run("rundll32.exe", ["url.dll,FileProtocolHandler", url]);
  }
  return run("xdg-open", [url]);
}

/** Selects the file in the file manager. If that isn't possible, opens its folder. */
export async function showFile(path: string, bus: DesktopBus | null): Promise<void> {
  if (process.platform === "darwin") return run("open", ["-R", path]);
  // Explorer always reports a failure, even when it has worked.
  if (process.platform === "win32") return run("explorer.exe", ["/select,", path]).catch(() => {});
  const manager = "org.freedesktop.FileManager1";
  const to = { name: manager, path: "/org/freedesktop/FileManager1", interface: manager };
  const asked = bus?.call(to, "ShowItems", "ass", [[pathToFileURL(path).href], ""]);
  await (asked ?? Promise.reject()).catch(() => openWithSystem(pathToFileURL(dirname(path)).href));
}

/** Some commands end only with the program that they open. No error until then means that it has worked. */
const SUCCESS_AFTER_MS = 3000;

function run(command: string, args: string[]): Promise<void> {
  const child = spawn(command, args, { stdio: "ignore", detached: true });
  child.unref();
  const ended = new Promise<void>((resolve, reject) => {
    child.on("error", () => reject(new Error(`This computer has no ${command}.`)));
    child.on("exit", (code) =>
      code === 0 ? resolve() : reject(new Error("No program on this computer opens that.")),
    );
  });
  return Promise.race([ended, sleep(SUCCESS_AFTER_MS, undefined, { ref: false })]);
}
