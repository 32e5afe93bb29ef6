/** The window offers a restart if Halvery was started again in another version, or with another account service. */
import { spawn } from "node:child_process";
import { type RestartReason, restart } from "../../bridge/contract/desktop.ts";
import { configuredService } from "../account/service-process.ts";
import { type Endpoint, serve } from "../ipc/endpoint.ts";
import { environmentForRestart } from "./start-settings.ts";

const MARK = "--begun-with=";

let reason: RestartReason | null = null;
let isRequested = false;

/** Tells the process that is running already which version and account service this start has. */
export const startMark = (version: string): string =>
  MARK + JSON.stringify({ version, service: configuredService() ?? "" });

/** Returns true if the window should offer a restart. */
export function compareStart(ownMark: string, newArgs: string[]): boolean {
  const newMark = newArgs.find((arg) => arg.startsWith(MARK)) ?? ownMark;
  const [own, other] = [ownMark, newMark].map((mark) => JSON.parse(mark.slice(MARK.length)));
  if (own.service !== other.service) reason = "service";
  else reason = own.version === other.version ? null : "version";
  return reason !== null;
}

export function registerRestart(endpoint: Endpoint, quit: () => Promise<void>): void {
  serve(endpoint, restart, {
    reason: () => reason,
    begin() {
      isRequested = true;
      void quit().finally(() => {
        // Quitting was cancelled.
        isRequested = false;
      });
    },
  });
}

/** Call it last. The new process waits for the end of this one. */
export function restartIfRequested([program = "", ...args]: string[]): void {
  if (!isRequested) return;
  spawn(program, args, { env: environmentForRestart(), detached: true, stdio: "ignore" }).unref();
}
