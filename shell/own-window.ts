/** The program's window in our own browser: its size, its life, and where its page may go. */
import { type Browser, PAGE_ORIGIN } from "./browser.ts";
import type { DevtoolsEvent, DevtoolsPipe } from "./devtools-pipe.ts";
import { type EditCommand, SHELL_PATH } from "./page/messages.ts";

export interface OwnWindowOptions {
  width: number;
  height: number;
  development: boolean;
  /** The user closes the window. */
  onClose(): "hide" | "close";
  /** The page wants to go to another address. */
  onForeignLink(url: string): void;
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

interface Target {
  targetId: string;
  type: string;
  url: string;
}

export async function openOwnWindow(
  browser: Browser,
  options: OwnWindowOptions,
): Promise<OwnWindow> {
  const { pipe } = browser;
  const { promise: page, resolve: adopt } = Promise.withResolvers<{
    id: string;
    session: string;
  }>();
  const { promise: closed, resolve: setClosed } = Promise.withResolvers<void>();
  let own: string | undefined;

  const stopListening = pipe.onEvent((event) => {
    if (event.method === "Target.attachedToTarget") attached(event);
    else if (event.method === "Target.detachedFromTarget") {
      if (event.params.sessionId === own) setClosed();
    }
  });
  pipe.closed.then(setClosed);
  closed.then(stopListening);

  function attached({ params }: DevtoolsEvent): void {
    const { sessionId, targetInfo } = params as { sessionId: string; targetInfo: Target };
    const ordinary = targetInfo.type === "page" && !targetInfo.url.startsWith("devtools:");
    if (ordinary && own) {
      // A browser window that some key or link opened beside ours.
      ignore(pipe.send("Target.closeTarget", { targetId: targetInfo.targetId }));
      return;
    }
    if (ordinary) {
      own = sessionId;
      followPage(browser, sessionId, targetInfo.targetId, options);
      adopt({ id: targetInfo.targetId, session: sessionId });
    }
    ignore(pipe.send("Runtime.runIfWaitingForDebugger", {}, sessionId));
  }

  await browser.openPage();
  const { id: targetId, session } = await page;
  const send = <T>(method: string, params?: object) => pipe.send<T>(method, params, session);
  const { windowId } = await pipe.send<{ windowId: number }>("Browser.getWindowForTarget", {
    targetId,
  });

  return {
    closed,
    async show() {
      await pipe.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
      await send("Page.bringToFront");
    },
    async edit(command) {
      await send("Input.dispatchKeyEvent", { type: "rawKeyDown", commands: [command] });
    },
    async inspect() {
      await pipe.send("Target.openDevTools", { targetId, panelId: "elements" });
    },
    async chooseFiles(accept, multiple) {
      // Only as the user's own doing may a page open the dialog.
      const { result: files } = await send<{ result: RemoteObject }>("Runtime.evaluate", {
        expression: `(${askForFiles})(${JSON.stringify({ type: "file", accept, multiple })})`,
        userGesture: true,
        awaitPromise: true,
      });
      const { result: items } = await send<{ result: { name: string; value?: RemoteObject }[] }>(
        "Runtime.getProperties",
        { objectId: files.objectId, ownProperties: true },
      );
      const handles = items.filter(({ name }) => /^\d+$/.test(name));
      return Promise.all(
        handles.map(async ({ value }) => {
          const file = { objectId: value?.objectId };
          return (await send<{ path: string }>("DOM.getFileInfo", file)).path;
        }),
      );
    },
    savedPath: (path) => followDownload(pipe, path),
  };
}

function followDownload(pipe: DevtoolsPipe, path: string): Promise<string | null> {
  return new Promise((resolve, reject) => {
    let guid: unknown;
    const stop = pipe.onEvent(({ method, params }) => {
      if (method === "Browser.downloadWillBegin" && String(params.url).endsWith(path)) {
        guid = params.guid;
      }
      if (method !== "Browser.downloadProgress" || params.guid !== guid) return;
      if (params.state === "inProgress") return;
      stop();
      resolve(params.state === "completed" ? String(params.filePath) : null);
    });
    pipe.closed.then(() => reject(new Error("The window was closed.")));
  });
}

interface Screen {
  availWidth: number;
  availHeight: number;
}

interface PausedRequest {
  requestId: string;
  frameId: string;
  request: { url: string };
}

interface RemoteObject {
  objectId?: string;
}

/** Runs in the page, as text. */
const askForFiles = `(input) => new Promise((resolve) => {
  const chooser = Object.assign(document.createElement("input"), input);
  chooser.addEventListener("change", () => resolve([...chooser.files]));
  chooser.addEventListener("cancel", () => resolve([]));
  chooser.click();
})`;

/** What the browser asks of us while the page lives. The page waits until this has been sent. */
function followPage(
  { pipe }: Browser,
  session: string,
  targetId: string,
  options: OwnWindowOptions,
): void {
  const send = (method: string, params?: object) => ignore(pipe.send(method, params, session));
  send("Page.enable");
  send("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
  ignore(fitToScreen());

  let leavesAt = Number.NEGATIVE_INFINITY;
  pipe.onEvent(({ method, params, sessionId }) => {
    if (sessionId !== session) return;
    if (method === "Fetch.requestPaused") passOrRefuse(params);
    else if (method === "Page.loadEventFired") {
      // A page that the user never touched would close unasked.
      send("Runtime.evaluate", { expression: "1", userGesture: true });
    } else if (
      method === "Page.frameRequestedNavigation" ||
      method === "Page.frameStartedNavigating"
    ) {
      if (params.navigationType !== "sameDocument") leavesAt = performance.now();
    } else if (method === "Page.windowOpen") options.onForeignLink(String(params.url));
    else if (method === "Page.javascriptDialogOpening" && params.type === "beforeunload") {
      ignore(beforeUnload());
    }
  });

  /** A reload asks as closing does, but a navigation has just begun then. */
  async function beforeUnload(): Promise<void> {
    const closes = performance.now() - leavesAt > 500;
    const hides = closes && options.onClose() === "hide";
    if (hides) await setBounds({ windowState: "minimized" });
    await pipe.send("Page.handleJavaScriptDialog", { accept: !hides }, session);
  }

  function passOrRefuse(params: Record<string, unknown>): void {
    const { requestId, frameId, request } = params as unknown as PausedRequest;
    const { origin, pathname } = new URL(request.url);
    const ours = origin === PAGE_ORIGIN;
    if (ours && (pathname === "/" || pathname.startsWith(SHELL_PATH) || frameId !== targetId)) {
      send("Fetch.continueRequest", { requestId });
      return;
    }
    // The page stays as it is.
    send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    if (!ours) options.onForeignLink(request.url);
  }

  async function fitToScreen(): Promise<void> {
    // Older browsers don't tell.
    const told = await pipe
      .send<{ screenInfos: Screen[] }>("Emulation.getScreenInfos", {}, session)
      .catch(() => null);
    const screen = told?.screenInfos[0] ?? {
      availWidth: options.width,
      availHeight: options.height,
    };
    await setBounds({
      width: Math.min(options.width, screen.availWidth),
      height: Math.min(options.height, screen.availHeight),
    });
  }

  async function setBounds(bounds: object): Promise<void> {
    const { windowId } = await pipe.send<{ windowId: number }>("Browser.getWindowForTarget", {
      targetId,
    });
    await pipe.send("Browser.setWindowBounds", { windowId, bounds });
  }
}

/** For what may fail only because the window is going away. */
function ignore(sent: Promise<unknown>): void {
  sent.catch(() => {});
}
