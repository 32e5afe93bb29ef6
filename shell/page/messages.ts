/** What the shell and its own script in the page tell each other, as JSON text over a socket of their own. */

/** Everything of the shell's own lies under this path. */
export const SHELL_PATH = "/shell/";

export type FromPage =
  | { focused: boolean }
  | { openLink: string }
  | { menuAt: MenuTarget }
  | { edit: EditCommand }
  | { inspect: true }
  | { log: string };

export type ToPage =
  | { hash: string }
  | { menu: MenuEntry[]; x: number; y: number }
  /** For a page in an ordinary browser: open it in another tab. */
  | { newTab: string }
  | { download: string }
  /** Let the user choose files, and send each to this address. */
  | { upload: string; accept: string; multiple: boolean };

export type EditCommand = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";

/** What lies under the pointer. */
export interface MenuTarget {
  x: number;
  y: number;
  linkUrl: string | null;
  editable: boolean;
  selection: string;
}

/** Null draws a line. */
export type MenuEntry = null | { label: string; disabled?: boolean; action: MenuAction };
type MenuAction =
  { openLink: string } | { copyText: string } | { edit: EditCommand } | { inspect: true };

export interface PageSetting {
  /** Our own window, not a tab of some browser. */
  ownWindow: boolean;
  /** Reloading and the developer tools stay within reach. */
  development: boolean;
  socketPath: string;
}
