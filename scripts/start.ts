// `npm start` runs the program for its users.
import { join } from "node:path";
import { run } from "../main/app/index.ts";
import { saveStartSettings } from "../main/app/start-settings.ts";
import { ensureBrowser } from "./browser.ts";
import { builtPage, builtService, versionOfSources } from "./built.ts";

if (import.meta.main) {
  saveStartSettings();
  await start();
}

/** `showFailure` shows errors if there is no terminal. */
export function start(
  showFailure?: (failure: string) => Promise<void>,
  bringUpToDate?: () => Promise<void>,
): Promise<void> {
  return run({
    development: false,
    command: [process.execPath, join(import.meta.dirname, "open.ts")],
    args: process.argv.slice(2),
    showFailure,
    version: versionOfSources,
    async prepare() {
      await bringUpToDate?.();
      ensureBrowser();
    },
    page: () => builtPage(),
    service: builtService,
  });
}
