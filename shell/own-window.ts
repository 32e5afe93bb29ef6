/** The program's window in our own browser. */
import { type Browser, PAGE_ORIGIN } from "./browser.ts";
import type { DevtoolsEvent, DevtoolsPipe } from "./devtools-pipe.ts";
import { chooseInPage, followDownload } from "./native-dialogs.ts";
import { controlPage, type PagePolicy } from "./own-page.ts";
import type { EditCommand } from "./page/messages.ts";
import type { PageMemory } from "./page-memory.ts";
import { fitToScreen, minimize, restoreWindow } from "./window-bounds.ts";

export interface OwnWindowOptions extends Omit<PagePolicy, "hide"> {
  width: number;
  height: number;
  memory: PageMemory;
  /** Whether the window was hidden before a crash, so that it opens hidden again. */
  hidden: boolean;
}

export interface OwnWindow {
  show(): Promise<void>;
  edit(command: EditCommand): Promise<void>;
  inspect(): Promise<void>;
  /** Returns the paths of the files that the user chooses in the system's dialog. */
  chooseFiles(accept: string, multiple: boolean): Promise<string[]>;
  /** Returns where the user saves the download from this address, or null if they cancel. */
  savedPath(path: string): Promise<string | null>;
  readonly isHidden: boolean;
  /** "crashed" means that the browser has ended. */
  readonly closed: Promise<"closed" | "crashed">;
}

/** A page of the browser, and the session for its commands. */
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
  const { promise: closed, resolve: setClosed } = Promise.withResolvers<"closed" | "crashed">();
  let own: PageTarget | undefined;
  let isHidden = options.hidden;
  let filledScreen = false;

  async function hide(page: PageTarget): Promise<void> {
    filledScreen = await minimize(page);
    isHidden = true;
  }

  const stopListening = pipe.onEvent((event) => {
    if (event.method === "Target.attachedToTarget") attached(event);
    else if (event.method === "Target.detachedFromTarget") {
      if (event.params.sessionId === own?.session) setClosed("closed");
    }
  });
  pipe.closed.then(() => setClosed("crashed"));
  closed.then(stopListening);

  /** A new page doesn't load until it is told to continue. */
  function attached({ params }: DevtoolsEvent): void {
    const { sessionId: session, targetInfo } = params as unknown as {
      sessionId: string;
      targetInfo: { targetId: string; type: string; url: string };
    };
    const { targetId, type, url } = targetInfo;
    const isPage = type === "page" && !url.startsWith("devtools:");
    if (isPage && own) {
      // Some keys and links open another browser window.
      pipe.send("Target.closeTarget", { targetId }).catch(() => {});
      return;
    }
    if (isPage) {
      const page = { pipe, targetId, session };
      own = page;
      controlPage(page, { ...options, hide: () => hide(page) });
      options.memory.follow(page);
      fitToScreen(page, options)
        .then(() => options.hidden && minimize(page))
        .catch(() => {});
      adopt(page);
    }
    pipe.send("Runtime.runIfWaitingForDebugger", {}, session).catch(() => {});
  }

  await browser.openPage(options.memory.address);
  const page = await Promise.race([opened, closed]);
  if (typeof page === "string") throw new Error("The browser ended before it showed the window.");
  const { targetId, session } = page;
  return {
    closed,
    get isHidden() {
      return isHidden;
    },
    async show() {
      isHidden = false;
      await restoreWindow(page, filledScreen);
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
