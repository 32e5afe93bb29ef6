/** Messages between the shell and its script in the page. They are sent as JSON over a separate socket. */

/** All paths of the shell begin with this. */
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
  /** Opens an address in another tab, when the page is shown in an ordinary browser. */
  | { newTab: string }
  | { download: string }
  /** Lets the user choose files, and uploads each of them to this address. */
  | { upload: string; accept: string; multiple: boolean };

export type EditCommand = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";

/** The link or text under the pointer. */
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
  /** Whether the page is in our own window, and not in a tab of an ordinary browser. */
  ownWindow: boolean;
  /** Allows reloading and the developer tools. */
  development: boolean;
  socketPath: string;
}
