/** The program's only window. Our own browser shows it. If there is none, the user opens the page in any browser. */

import { type OwnWindow, openOwnWindow } from "./own-window.ts";
import type { FromPage, MenuEntry, MenuTarget } from "./page/messages.ts";
import { rememberPage } from "./page-memory.ts";
import type { PageServer } from "./page-server.ts";
import type { PageSockets } from "./page-sockets.ts";
import type { RestartableBrowser } from "./restartable-browser.ts";
import type { AppWindow } from "./shell.ts";

export interface WindowOptions {
  width: number;
  height: number;
  development: boolean;
  /** Called when the user closes the window. */
  onClose(): "hide" | "close";
  onClosed(): void;
  onLink(url: string): void;
  contextMenu(target: MenuTarget): MenuEntry[];
  onPageLog(text: string): void;
}

interface Parts {
  browser: RestartableBrowser;
  server: PageServer;
  pages: PageSockets;
}

export interface ShellWindow extends AppWindow {
  readonly own: OwnWindow | null;
  onMessage(message: FromPage): void;
}

export function createWindow(options: WindowOptions, parts: Parts): ShellWindow {
  const { browser, server, pages } = parts;
  const memory = rememberPage();
  let own: OwnWindow | null = null;
  let opening: Promise<void> | undefined;
  let linkOnly = false;

  async function open(hidden: boolean): Promise<void> {
    const runningBrowser = await browser.current;
    linkOnly = runningBrowser === null;
    if (!runningBrowser) return;
    const window = await openOwnWindow(runningBrowser, {
      ...options,
      onForeignLink: options.onLink,
      memory,
      hidden,
    });
    own = window;
    window.closed.then(async (how) => {
      own = null;
      if (how === "crashed" && (await reopenAfterCrash(window.isHidden))) return;
      options.onClosed();
    });
    if (options.development) window.inspect().catch(() => {});
  }

  /** Several callers get the same window. */
  async function openOnce(hidden: boolean): Promise<void> {
    if (own) return;
    opening ??= open(hidden).finally(() => {
      opening = undefined;
    });
    await opening;
  }

  async function reopenAfterCrash(hidden: boolean): Promise<boolean> {
    if (!(await browser.restart())) return false;
    await openOnce(hidden).catch(() => {});
    return own !== null;
  }

  return {
    get own() {
      return own;
    },
    get isOpen() {
      return own !== null;
    },
    open: () => openOnce(false),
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
