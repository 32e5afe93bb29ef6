/** Finds a browser of the Chromium family on this computer. */
import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";

const NAMES = [
  "chromium",
  "chromium-browser",
  "google-chrome-stable",
  "google-chrome",
  "microsoft-edge",
  "msedge.exe",
  "chrome.exe",
];

const FIXED_PATHS: Partial<Record<NodeJS.Platform, string[]>> = {
  darwin: [
    "/Applications/Google Chrome.app/Contents/MacOS/Google Chrome",
    "/Applications/Chromium.app/Contents/MacOS/Chromium",
    "/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
  ],
  win32: ["ProgramFiles", "ProgramFiles(x86)", "LocalAppData"].flatMap((folder) => {
    const base = process.env[folder];
    return base
      ? [
          join(base, "Google/Chrome/Application/chrome.exe"),
          join(base, "Microsoft/Edge/Application/msedge.exe"),
        ]
      : [];
  }),
};

/** Returns the browser's path, or null. `HALVERY_BROWSER` replaces the search. */
export function findBrowser(env: NodeJS.ProcessEnv = process.env): string | null {
  if (env.HALVERY_BROWSER) return existsSync(env.HALVERY_BROWSER) ? env.HALVERY_BROWSER : null;
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  const places = [
    ...folders.flatMap((folder) => NAMES.map((name) => join(folder, name))),
    ...(FIXED_PATHS[process.platform] ?? []),
  ];
  return places.find((place) => existsSync(place)) ?? null;
}
