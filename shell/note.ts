/** Shows a message in a small window, before the program has its own. */
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { commonFlags } from "./browser.ts";
import { temporaryProfile } from "./browser-profile.ts";
import { findBrowser } from "./find-browser.ts";
import { openWithSystem } from "./system-open.ts";

export interface Note {
  close(): void;
  /** Resolves when the user or the program has closed the window, or if it can't be shown. */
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
      // A browser in a sandbox can't read our files.
      `--app=data:text/html;charset=utf-8,${encodeURIComponent(html)}`,
      `--user-data-dir=${profile}`,
      "--window-size=720,360",
      // This flag hides a warning that the browser runs without a sandbox, which is necessary for root.
      "--test-type",
      "--no-first-run",
      "--no-default-browser-check",
      "--password-store=basic",
      "--class=Halvery",
      ...commonFlags(),
    ],
    { stdio: "ignore" },
  );
  const closed = new Promise<void>((resolve) => {
    window.on("error", () => resolve()).on("exit", () => resolve());
  }).then(async () => {
    // Other processes of the browser still write to the profile for a moment.
    await pause(500);
    rmSync(profile, { recursive: true, force: true, maxRetries: 10 });
  });
  return { close: () => void window.kill(), closed };
}
