/**
 * Halvery was started again while it was open, and differs by now: after an update, or for another account service. Its
 * window then offers to begin anew.
 */
import { spawn } from "node:child_process";
import { type RestartReason, restart } from "../../bridge/contract/desktop.ts";
import { configuredService } from "../account/service-process.ts";
import { type Endpoint, serve } from "../ipc/endpoint.ts";
import { environmentAnew } from "./last-start.ts";

const MARK = "--begun-with=";

let reason: RestartReason | null = null;
let begins = false;

/** What a start stands for, to be handed over with its arguments. `version` names the state of the sources. */
export const markOfStart = (version: string): string =>
  MARK + JSON.stringify({ version, service: configuredService() ?? "" });

/** Answers whether the window has something to offer. */
export function compareStart(own: string, given: string[]): boolean {
  const [ours, theirs] = [own, given.find((arg) => arg.startsWith(MARK)) ?? own].map((mark) =>
    JSON.parse(mark.slice(MARK.length)),
  );
  if (ours.service !== theirs.service) reason = "service";
  else reason = ours.version === theirs.version ? null : "version";
  return reason !== null;
}

export function registerRestart(endpoint: Endpoint, quit: () => Promise<void>): void {
  serve(endpoint, restart, {
    reason: () => reason,
    begin() {
      begins = true;
      void quit().finally(() => {
        // It goes on after all.
        begins = false;
      });
    },
  });
}

/** Called last of all. The next one waits for the end of this one. */
export function beginAnew([program = "", ...args]: string[]): void {
  if (!begins) return;
  spawn(program, args, { env: environmentAnew(), detached: true, stdio: "ignore" }).unref();
}
