/** Hands addresses and files to the programs that the system has for them. */
import { spawn } from "node:child_process";
import { dirname } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import type { DesktopBus } from "./desktop-bus.ts";

const FILE_MANAGER = {
  name: "org.freedesktop.FileManager1",
  path: "/org/freedesktop/FileManager1",
  interface: "org.freedesktop.FileManager1",
};

export function openWithSystem(target: string): Promise<void> {
  if (process.platform === "darwin") return run("open", [target]);
  if (process.platform === "win32") {
    return run("rundll32.exe", ["url.dll,FileProtocolHandler", target]);
  }
  return run("xdg-open", [target]);
}

export async function showInFolder(path: string, bus: DesktopBus | null): Promise<void> {
  if (process.platform === "darwin") return run("open", ["-R", path]);
  // Explorer answers 1 also when it did what it was asked.
  if (process.platform === "win32") return run("explorer.exe", [`/select,${path}`]).catch(() => {});
  const shown = bus?.call(FILE_MANAGER, "ShowItems", "ass", [[pathToFileURL(path).href], ""]);
  if (!(await shown?.catch(() => null))) await openWithSystem(dirname(path));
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
