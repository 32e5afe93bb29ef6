/** Hands addresses and files to the programs that the system has for them. */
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

/** Selected in the file manager, where that can be asked for; otherwise its folder opens. */
export async function showFile(path: string, bus: DesktopBus | null): Promise<void> {
  if (process.platform === "darwin") return run("open", ["-R", path]);
  // It tells a failure whatever it did.
  if (process.platform === "win32") return run("explorer.exe", ["/select,", path]).catch(() => {});
  const manager = "org.freedesktop.FileManager1";
  const to = { name: manager, path: "/org/freedesktop/FileManager1", interface: manager };
  const asked = bus?.call(to, "ShowItems", "ass", [[pathToFileURL(path).href], ""]);
  await (asked ?? Promise.reject()).catch(() => openWithSystem(pathToFileURL(dirname(path)).href));
}

/** Some systems' helpers end at once, others only with the program they opened: no failure by now counts as opened. */
const PATIENCE_MS = 3000;

function run(command: string, args: string[]): Promise<void> {
  const child = spawn(command, args, { stdio: "ignore", detached: true });
  child.unref();
  const ended = new Promise<void>((resolve, reject) => {
    child.on("error", () => reject(new Error(`This computer has no ${command}.`)));
    child.on("exit", (code) =>
      code === 0 ? resolve() : reject(new Error("No program on this computer opens that.")),
    );
  });
  return Promise.race([ended, sleep(PATIENCE_MS, undefined, { ref: false })]);
}
