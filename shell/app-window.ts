/** The one window: drawn by our own browser, or, where there is none, a page in any browser. */
import type { Browser } from "./browser.ts";
import { type OwnWindow, openOwnWindow } from "./own-window.ts";
import type { FromPage, MenuEntry, MenuTarget } from "./page/messages.ts";
import type { PageServer } from "./page-server.ts";
import type { PageSockets } from "./page-sockets.ts";
import type { AppWindow } from "./shell.ts";

export interface WindowOptions {
  width: number;
  height: number;
  development: boolean;
  /** The user closes the window. */
  onClose(): "hide" | "close";
  onClosed(): void;
  /** The page leads to another address. */
  onLink(url: string): void;
  contextMenu(target: MenuTarget): MenuEntry[];
  onPageLog(text: string): void;
}

interface Parts {
  /** Null where none can draw a window. */
  browser: Promise<Browser | null>;
  server: PageServer;
  pages: PageSockets;
}

export interface ShellWindow extends AppWindow {
  readonly own: OwnWindow | null;
  onMessage(message: FromPage): void;
}

export function createWindow(options: WindowOptions, parts: Parts): ShellWindow {
  const { browser, server, pages } = parts;
  let own: OwnWindow | null = null;
  let linkOnly = false;

  return {
    get own() {
      return own;
    },
    get isOpen() {
      return own !== null;
    },
    async open() {
      const drawing = await browser;
      linkOnly = drawing === null;
      if (!drawing) return;
      own = await openOwnWindow(drawing, { ...options, onForeignLink: options.onLink });
      own.closed.then(() => {
        own = null;
        options.onClosed();
      });
      if (options.development) own.inspect().catch(() => {});
    },
    async show() {
      await own?.show();
    },
    async navigate(hash) {
      pages.tell({ hash });
    },
    isFocused: pages.isFocused,
    push: pages.push,
    link: () => (linkOnly ? server.newLink() : null),
    onMessage(message) {
      if ("openLink" in message) options.onLink(message.openLink);
      else if ("log" in message) options.onPageLog(message.log);
      else if ("menuAt" in message) {
        const { x, y } = message.menuAt;
        const menu = options.contextMenu(message.menuAt);
        if (menu.length > 0) pages.tell({ menu, x, y });
      } else if ("edit" in message) own?.edit(message.edit).catch(() => {});
      else if ("inspect" in message) own?.inspect().catch(() => {});
    },
  };
}
