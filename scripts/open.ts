// The start from the system's menu and from links, with the settings of the last start by hand. There is no terminal,
// so errors are shown in a window.
import { spawn } from "node:child_process";
import { enableCompileCache } from "node:module";
import { join } from "node:path";
import { notePage } from "../main/app/failure-page.ts";
import { restoreStartSettings } from "../main/app/start-settings.ts";
import { showNote } from "../shell/note.ts";
import { builtPage, builtService, isBuilt } from "./built.ts";
import { install, isInstalled } from "./install.mjs";
import { bypassProxy } from "./own-computer.mjs";

const showFailure = (failure: string) => showNote(notePage(failure)).closed;

// `run.mjs` sets the same folder.
process.env.NODE_COMPILE_CACHE ??= join(import.meta.dirname, "../node_modules/.cache/node");
enableCompileCache(process.env.NODE_COMPILE_CACHE);
restoreStartSettings();
bypassProxy();
const { start } = await import("./start.ts");
await start(showFailure, bringUpToDate);

/** Only the first start does this, so a running program keeps its packages. Its window offers to restart. */
async function bringUpToDate(): Promise<void> {
  const hasPackages = isInstalled();
  if (hasPackages && isBuilt()) return;
  const text = "It opens in a minute or two.";
  const note = showNote(notePage(text, "Halvery is being brought up to date"));
  try {
    await install();
    builtPage();
    builtService();
  } finally {
    note.close();
  }
  if (hasPackages) return;
  await note.closed;
  // The packages may contain a newer Node. The new process waits until this one ends.
  spawn(process.execPath, process.argv.slice(1), { stdio: "inherit", detached: true }).unref();
  process.exit();
}
