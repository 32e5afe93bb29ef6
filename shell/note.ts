/** Shows a page while the program has no window of its own. */
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { usualFlags } from "./browser.ts";
import { temporaryProfile } from "./browser-profile.ts";
import { findBrowser } from "./find-browser.ts";
import { openWithSystem } from "./system-open.ts";

export interface Note {
  close(): void;
  /** Resolves when the user or the program has closed it, or when nothing can show it. */
  closed: Promise<void>;
}

export function showNote(html: string): Note {
  const browser = findBrowser();
  if (!browser) {
    const file = join(mkdtempSync(join(tmpdir(), "halvery-note-")), "halvery.html");
    writeFileSync(file, html);
    return { close() {}, closed: openWithSystem(pathToFileURL(file).href).catch(() => {}) };
  }
  const profile = temporaryProfile(browser, "note");
  const window = spawn(
    browser,
    [
      // Browsers in a sandbox can't read files of ours.
      `--app=data:text/html;charset=utf-8,${encodeURIComponent(html)}`,
      `--user-data-dir=${profile}`,
      "--window-size=720,360",
      // Or a bar would warn of the sandbox that root can't have.
      "--test-type",
      "--no-first-run",
      "--no-default-browser-check",
      "--password-store=basic",
      "--class=Halvery",
      ...usualFlags(),
    ],
    { stdio: "ignore" },
  );
  const closed = new Promise<void>((resolve) => {
    window.on("error", () => resolve()).on("exit", () => resolve());
  }).then(async () => {
    // Its processes write their last after it.
    await pause(500);
    rmSync(profile, { recursive: true, force: true, maxRetries: 10 });
  });
  return { close: () => void window.kill(), closed };
}
