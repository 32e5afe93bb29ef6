/** The first script of the page. Sets `window.api` if the main process serves the page. */
import { createBridge, type Socket } from "./client.ts";
import type { Bridge } from "./contract/index.ts";
import { BRIDGE_PATH } from "./messages.ts";

declare global {
  interface Window {
    /** Missing in a plain browser, where the preview sets its own. */
    api?: Bridge;
  }
}

const servedByDesktop = document.documentElement.dataset.host === "desktop";
// A test may have set its own `api` already.
if (servedByDesktop && !window.api) window.api = createBridge(pageSocket());

function pageSocket(): Socket {
  const address = `${location.origin.replace(/^http/, "ws")}${BRIDGE_PATH}`;
  const socket = new WebSocket(address);
  socket.binaryType = "arraybuffer";
  const opened = new Promise((resolve) => socket.addEventListener("open", resolve, { once: true }));
  return {
    send: (frame) => void opened.then(() => socket.send(frame)),
    onFrame: (listener) =>
      socket.addEventListener("message", (event) => listener(new Uint8Array(event.data))),
    onClose: (listener) => socket.addEventListener("close", listener),
  };
}
