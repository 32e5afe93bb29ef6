/** What the browser asks of us while the page lives: where it may go, and what closing its window means. */
import { PAGE_ORIGIN } from "./browser.ts";
import type { PageTarget } from "./own-window.ts";
import { SHELL_PATH } from "./page/messages.ts";

export interface PagePolicy {
  /** The user closes the window. */
  onClose(): "hide" | "close";
  hide(): Promise<void>;
  /** The page wants to go to another address. */
  onForeignLink(url: string): void;
}

/** A navigation asks the page as closing does, but it has just been announced then. */
const JUST_NOW = 500;

export function followPage({ pipe, targetId, session }: PageTarget, policy: PagePolicy): void {
  // What fails here fails because the window is going away.
  const send = (method: string, params?: object) =>
    void pipe.send(method, params, session).catch(() => {});
  let leavesAt = Number.NEGATIVE_INFINITY;

  pipe.onEvent(({ method, params, sessionId }) => {
    if (sessionId !== session) return;
    switch (method) {
      case "Page.loadEventFired":
        // Earlier, it would send each file of the page on a detour.
        send("Fetch.enable", { patterns: [{ resourceType: "Document" }, PICTURES] });
        // A page that the user never touched would close unasked.
        return send("Runtime.evaluate", { expression: "1", userGesture: true });
      case "Page.frameRequestedNavigation":
      case "Page.frameStartedNavigating":
        if (params.frameId === targetId && params.navigationType !== "sameDocument") {
          leavesAt = performance.now();
        }
        return;
      case "Page.javascriptDialogOpening":
        if (params.type === "beforeunload") void beforeUnload();
        return;
      case "Page.windowOpen":
        return policy.onForeignLink(String(params.url));
      case "Fetch.requestPaused":
        return passOrRefuse(params as unknown as PausedRequest);
    }
  });
  send("Page.enable");

  async function beforeUnload(): Promise<void> {
    const closes = performance.now() - leavesAt > JUST_NOW;
    let hides = false;
    // While the question stands, the page is frozen: it needs its answer in any case.
    try {
      hides = closes && policy.onClose() === "hide";
      if (hides) await policy.hide();
    } catch {
      hides = false;
    }
    send("Page.handleJavaScriptDialog", { accept: !hides });
  }

  /** A refused request leaves the page as it is. */
  function passOrRefuse(paused: PausedRequest): void {
    const { requestId, frameId, request, responseHeaders } = paused;
    if (responseHeaders) {
      const isRefused = responseHeaders.some(isDrawing);
      if (isRefused) send("Fetch.failRequest", { requestId, errorReason: "BlockedByResponse" });
      else send("Fetch.continueRequest", { requestId });
      return;
    }
    const { origin, pathname } = new URL(request.url);
    const isOurs = origin === PAGE_ORIGIN;
    const mayGo = frameId !== targetId || pathname === "/" || pathname.startsWith(SHELL_PATH);
    if (isOurs && mayGo) send("Fetch.continueRequest", { requestId });
    else send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    if (!isOurs) policy.onForeignLink(request.url);
  }
}

/** What a page shows from elsewhere, as letters do. */
const PICTURES = { urlPattern: "https://*", resourceType: "Image", requestStage: "Response" };

/** A drawing of a few lines can keep the window busy for ever. */
const isDrawing = ({ name, value }: { name: string; value: string }) =>
  name.toLowerCase() === "content-type" && /svg/i.test(value);

interface PausedRequest {
  requestId: string;
  frameId: string;
  request: { url: string };
  /** Once there is an answer. */
  responseHeaders?: { name: string; value: string }[];
}
