/** The program's window in our own browser. */
import { type Browser, PAGE_ORIGIN } from "./browser.ts";
import type { DevtoolsEvent, DevtoolsPipe } from "./devtools-pipe.ts";
import { chooseInPage, followDownload } from "./native-dialogs.ts";
import { followPage, type PagePolicy } from "./own-page.ts";
import type { EditCommand } from "./page/messages.ts";

export interface OwnWindowOptions extends Omit<PagePolicy, "hide"> {
  width: number;
  height: number;
}

export interface OwnWindow {
  show(): Promise<void>;
  edit(command: EditCommand): Promise<void>;
  inspect(): Promise<void>;
  /** The paths of the files that the user chose in the system's dialog. */
  chooseFiles(accept: string, multiple: boolean): Promise<string[]>;
  /** Where the user saves the download of this address; null when it was cancelled. */
  savedPath(path: string): Promise<string | null>;
  readonly closed: Promise<void>;
}

/** One page of the browser, and how to speak to it. */
export interface PageTarget {
  pipe: DevtoolsPipe;
  targetId: string;
  session: string;
}

export async function openOwnWindow(
  browser: Browser,
  options: OwnWindowOptions,
): Promise<OwnWindow> {
  const { pipe } = browser;
  const { promise: opened, resolve: adopt } = Promise.withResolvers<PageTarget>();
  const { promise: closed, resolve: setClosed } = Promise.withResolvers<void>();
  let own: PageTarget | undefined;

  const stopListening = pipe.onEvent((event) => {
    if (event.method === "Target.attachedToTarget") attached(event);
    else if (event.method === "Target.detachedFromTarget") {
      if (event.params.sessionId === own?.session) setClosed();
    }
  });
  pipe.closed.then(setClosed);
  closed.then(stopListening);

  /** The new page waits until it has been told to go on. */
  function attached({ params }: DevtoolsEvent): void {
    const { sessionId: session, targetInfo } = params as unknown as {
      sessionId: string;
      targetInfo: { targetId: string; type: string; url: string };
    };
    const { targetId, type, url } = targetInfo;
    const isPage = type === "page" && !url.startsWith("devtools:");
    if (isPage && own) {
      // A browser window that some key or link opened beside ours.
      pipe.send("Target.closeTarget", { targetId }).catch(() => {});
      return;
    }
    if (isPage) {
      own = { pipe, targetId, session };
      followPage(own, { ...options, hide: () => setBounds(pipe, targetId, MINIMIZED) });
      fitToScreen(own, options).catch(() => {});
      adopt(own);
    }
    pipe.send("Runtime.runIfWaitingForDebugger", {}, session).catch(() => {});
  }

  await browser.openPage();
  const page = await Promise.race([opened, closed]);
  if (!page) throw new Error("The browser ended before it showed the window.");
  const { targetId, session } = page;
  return {
    closed,
    async show() {
      const { bounds } = await windowOf(pipe, targetId);
      // Any other state is the user's choice.
      if (bounds.windowState === "minimized") await setBounds(pipe, targetId, RESTORED);
      await pipe.send("Page.bringToFront", {}, session);
    },
    async edit(command) {
      const key = { type: "rawKeyDown", commands: [command] };
      await pipe.send("Input.dispatchKeyEvent", key, session);
    },
    async inspect() {
      await pipe.send("Target.openDevTools", { targetId, panelId: "elements" });
    },
    chooseFiles: (accept, multiple) => chooseInPage(page, accept, multiple),
    savedPath: (path) => followDownload(pipe, PAGE_ORIGIN + path),
  };
}

const MINIMIZED = { windowState: "minimized" };
/** Also a window that was maximised comes back as it was. */
const RESTORED = { windowState: "normal" };

interface Bounds {
  left?: number;
  top?: number;
  width?: number;
  height?: number;
  windowState?: string;
}

function windowOf(
  pipe: DevtoolsPipe,
  targetId: string,
): Promise<{ windowId: number; bounds: Bounds }> {
  return pipe.send("Browser.getWindowForTarget", { targetId });
}

async function setBounds(pipe: DevtoolsPipe, targetId: string, bounds: Bounds): Promise<void> {
  const { windowId } = await windowOf(pipe, targetId);
  await pipe.send("Browser.setWindowBounds", { windowId, bounds });
}

async function fitToScreen(page: PageTarget, wanted: { width: number; height: number }) {
  const { pipe, targetId, session } = page;
  // Older browsers don't tell.
  const told = await pipe
    .send<{ screenInfos: ScreenSpace[] }>("Emulation.getScreenInfos", {}, session)
    .catch(() => null);
  for (const bounds of placeOn(told?.screenInfos[0], wanted)) {
    await setBounds(pipe, targetId, bounds);
  }
}

/** What the screen has free beside the system's own bars. */
export interface ScreenSpace {
  availLeft: number;
  availTop: number;
  availWidth: number;
  availHeight: number;
}

/** The title bar that the system may put on top of the window. It tells nobody how high that is. */
const TITLE_BAR = 48;

/** The steps that put the window wholly on the screen: in its middle, or, where the wanted size has no room, all over. */
export function placeOn(
  screen: ScreenSpace | undefined,
  wanted: { width: number; height: number },
): Bounds[] {
  if (!screen) return [wanted];
  const room = { width: screen.availWidth, height: screen.availHeight - TITLE_BAR };
  const width = Math.min(wanted.width, room.width);
  const height = Math.min(wanted.height, room.height);
  const placed = {
    left: screen.availLeft + Math.floor((room.width - width) / 2),
    top: screen.availTop + Math.floor((room.height - height) / 2),
    width,
    height,
  };
  const fits = width === wanted.width && height === wanted.height;
  return fits ? [placed] : [placed, { windowState: "maximized" }];
}
