// What the menu entry and links start: the program as it was last started by hand. There is no terminal, so that what
// takes long or fails is told in a window.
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

// As `run.mjs` has it.
process.env.NODE_COMPILE_CACHE ??= join(import.meta.dirname, "../node_modules/.cache/node");
enableCompileCache(process.env.NODE_COMPILE_CACHE);
restoreStartSettings();
bypassProxy();
const { start } = await import("./start.ts");
await start(showFailure, bringUpToDate);

/**
 * Only the first start does this, so a program that is open keeps its packages. Its window offers to start the newer
 * one.
 */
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
  // They may have brought another Node. The next start waits for the end of this one.
  spawn(process.execPath, process.argv.slice(1), { stdio: "inherit", detached: true }).unref();
  process.exit();
}
