/** Builds the shell's script for the page. */
import { type PageSetting, SHELL_PATH } from "./page/messages.ts";

export const PAGE_SCRIPT = `${SHELL_PATH}page.js`;
/** Its response may wait until the program knows whether it has started correctly. */
export const LATE_SCRIPT = `${SHELL_PATH}late.js`;

export async function pageScript(setting: PageSetting): Promise<string> {
  const [start, menu] = await Promise.all([
    textOf("./page/start.ts", "startPage"),
    textOf("./page/context-menu.ts", "showContextMenu"),
  ]);
  return `(${start})(${JSON.stringify(setting)}, ${menu});`;
}

/** Node removes the types on loading, so the text of a function is plain JavaScript. */
async function textOf(module: string, name: string): Promise<string> {
  const loaded: Record<string, unknown> = await import(new URL(module, import.meta.url).href);
  return String(loaded[name]);
}
