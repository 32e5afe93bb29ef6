// Finds the browser that shows the window, or installs it on Debian.
import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { findBrowser } from "../shell/find-browser.ts";

export function ensureBrowser(): void {
  if (findBrowser()) return;
  if (existsSync("/etc/debian_version") && process.getuid?.() === 0) {
    console.log("Installing Chromium…");
    const quiet = { stdio: ["ignore", "ignore", "inherit"] as ["ignore", "ignore", "inherit"] };
    spawnSync("apt-get", ["update", "-q"], quiet);
    spawnSync("apt-get", ["install", "-y", "-q", "chromium"], quiet);
    if (findBrowser()) return;
  }
  console.error("Halvery draws its window with Chromium, Chrome or Edge. Install one of them.");
}
