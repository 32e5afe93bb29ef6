/** The shell's own script in the page, as text. */
import { type PageSetting, SHELL_PATH } from "./page/messages.ts";

export const PAGE_SCRIPT = `${SHELL_PATH}page.js`;
/** Runs whenever it arrives, so that its answer may wait until the program knows how its start went. */
export const LATE_SCRIPT = `${SHELL_PATH}late.js`;

export async function pageScript(setting: PageSetting): Promise<string> {
  const [start, menu] = await Promise.all([
    textOf("./page/start.ts", "startPage"),
    textOf("./page/context-menu.ts", "showContextMenu"),
  ]);
  return `(${start})(${JSON.stringify(setting)}, ${menu});`;
}

/** Node takes the types out as it loads a module, so a function's own text is what a browser reads. */
async function textOf(module: string, name: string): Promise<string> {
  const loaded: Record<string, unknown> = await import(new URL(module, import.meta.url).href);
  return String(loaded[name]);
}
