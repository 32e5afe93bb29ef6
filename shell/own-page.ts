/** Decides which addresses the page may open, and what happens when the user closes the window. */
import { PAGE_ORIGIN } from "./browser.ts";
import type { PageTarget } from "./own-window.ts";
import { SHELL_PATH } from "./page/messages.ts";

export interface PagePolicy {
  /** Called when the user closes the window. */
  onClose(): "hide" | "close";
  hide(): Promise<void>;
  /** The page tries to open another address. */
  onForeignLink(url: string): void;
}

/**
 * Milliseconds. The browser asks the page before both closing and navigating, but only a navigation is announced just
 * before.
 */
const JUST_NOW_MS = 500;

export function controlPage({ pipe, targetId, session }: PageTarget, policy: PagePolicy): void {
  // These commands fail only when the window closes.
  const send = (method: string, params?: object) =>
    void pipe.send(method, params, session).catch(() => {});
  let leavesAt = Number.NEGATIVE_INFINITY;

  pipe.onEvent(({ method, params, sessionId }) => {
    if (sessionId !== session) return;
    switch (method) {
      case "Page.loadEventFired":
        // Before the page is loaded, this would delay each of its files.
        send("Fetch.enable", { patterns: [{ resourceType: "Document" }, PICTURES] });
        // The browser closes a page without asking if the user has never clicked in it. This counts as a click.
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
    const closes = performance.now() - leavesAt > JUST_NOW_MS;
    let hides = false;
    // The page is frozen until this is answered.
    try {
      hides = closes && policy.onClose() === "hide";
      if (hides) await policy.hide();
    } catch {
      hides = false;
    }
    send("Page.handleJavaScriptDialog", { accept: !hides });
  }

  /** If a request is refused, the page stays open. */
  function passOrRefuse(paused: PausedRequest): void {
    const { requestId, frameId, request, responseHeaders } = paused;
    if (responseHeaders) {
      const isRefused = responseHeaders.some(isSvg);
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

/** Pictures from other servers, such as those in emails. */
const PICTURES = { urlPattern: "https://*", resourceType: "Image", requestStage: "Response" };

/** Even a small SVG can keep the window busy for ever. */
const isSvg = ({ name, value }: { name: string; value: string }) =>
  name.toLowerCase() === "content-type" && /svg/i.test(value);

interface PausedRequest {
  requestId: string;
  frameId: string;
  request: { url: string };
  /** Only set when the response has arrived. */
  responseHeaders?: { name: string; value: string }[];
}
