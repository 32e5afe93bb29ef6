// `npm start`: the program as its users run it.
import { join } from "node:path";
import { run } from "../main/app/index.ts";
import { rememberStart } from "../main/app/last-start.ts";
import { ensureBrowser } from "./browser.ts";
import { builtPage, builtService, versionOfSources } from "./built.ts";

if (import.meta.main) {
  rememberStart();
  await start();
}

/** `tell` is for failures, where there is no terminal. */
export function start(
  tell?: (failure: string) => Promise<void>,
  bringUpToDate?: () => Promise<void>,
): Promise<void> {
  return run({
    development: false,
    command: [process.execPath, join(import.meta.dirname, "open.ts")],
    args: process.argv.slice(2),
    tell,
    version: versionOfSources,
    async prepare() {
      await bringUpToDate?.();
      ensureBrowser();
    },
    page: () => builtPage(),
    service: builtService,
  });
}
