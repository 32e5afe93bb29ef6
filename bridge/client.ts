/** Creates the page's `api`: a function for each operation of the contract, over one socket. */
import { type Bridge, contract } from "./contract/index.ts";
import { decodeFrame, encodeFrame } from "./frame.ts";
import { type ListReader, listReader } from "./json-text.ts";
import type { ProgressMessage, PushMessage, ReplyMessage, RequestMessage } from "./messages.ts";
import { type Group, isOperation } from "./operation.ts";

/** The part of a WebSocket that the client uses. */
export interface Socket {
  send(frame: Uint8Array<ArrayBuffer>): void;
  onFrame(listener: (frame: Uint8Array) => void): void;
  onClose(listener: () => void): void;
}

/** The main process does nothing else while it reads a frame, and closes the socket if one has 100 MB. */
const MAX_FRAME_BYTES = 64 * 1024 * 1024;
const TOO_LARGE = "This file is too large to be dropped here. Choose it with Browse instead.";
const CLOSED = "Halvery was closed. Start it again to go on.";

type Listener = (...args: unknown[]) => void;
type Send = (channel: string, args: unknown[]) => Promise<unknown>;

interface PendingRequest {
  resolve(value: unknown): void;
  reject(error: Error): void;
  list?: ListReader;
}

let unneeded: AbortSignal | undefined;

/**
 * Cancels the requests that `request` sends when the signal aborts. Their promises reject with its reason, and the rest
 * of a long list isn't sent any more.
 *
 *   const contacts = await neededUntil(signal, () => api.contacts.list());
 */
export function neededUntil<T>(signal: AbortSignal, request: () => T): T {
  const outer = unneeded;
  unneeded = signal;
  try {
    return request();
  } finally {
    unneeded = outer;
  }
}

export function createBridge(socket: Socket): Bridge {
  const pending = new Map<number, PendingRequest>();
  const listeners = new Map<string, Set<Listener>>();
  let lastId = 0;
  let closed = false;

  socket.onFrame((frame) => {
    const message = decodeFrame(frame) as ReplyMessage | PushMessage;
    if ("push" in message) {
      for (const listener of listeners.get(message.push) ?? []) listener(...message.args);
      return;
    }
    const request = pending.get(message.id);
    if (!request) return;
    if ("text" in message) {
      const { id, piece, text, names } = message;
      if (piece === 0) request.list = listReader(names);
      request.list?.add(text);
      // Ask for more only now, so that the page can draw and other replies arrive in between.
      sendProgress({ id, read: piece + 1 });
      return;
    }
    pending.delete(message.id);
    if ("error" in message) request.reject(Object.assign(new Error(), message.error));
    else request.resolve("complete" in message ? request.list?.end() : message.value);
  });
  socket.onClose(() => {
    closed = true;
    for (const request of pending.values()) request.reject(new Error(CLOSED));
    pending.clear();
  });

  const sendProgress = (message: ProgressMessage) => socket.send(encodeFrame(message));

  const send: Send = (channel, args) =>
    new Promise((resolve, reject) => {
      const signal = unneeded;
      signal?.throwIfAborted();
      if (closed) {
        reject(new Error(CLOSED));
        return;
      }
      const id = ++lastId;
      const frame = encodeFrame({ id, channel, args } satisfies RequestMessage);
      if (frame.length > MAX_FRAME_BYTES) throw new Error(TOO_LARGE);
      pending.set(id, { resolve, reject });
      socket.send(frame);
      signal?.addEventListener("abort", () => {
        if (!pending.delete(id)) return;
        reject(signal.reason);
        sendProgress({ id, dropped: true });
      });
    });

  const api = bindTree(contract, send) as Bridge;
  return {
    ...api,
    auth: {
      ...api.auth,
      onProtocolCallback(listener: (url: string) => void) {
        const existing = listeners.get("auth:protocolCallback") ?? new Set();
        listeners.set("auth:protocolCallback", existing.add(listener as Listener));
      },
      removeProtocolCallback() {
        listeners.delete("auth:protocolCallback");
      },
    },
  };
}

function bindTree(tree: Group, send: Send): Record<string, unknown> {
  const entries = Object.entries(tree).map(([name, entry]): [string, unknown] => {
    if (!isOperation(entry)) return [name, bindTree(entry, send)];
    const { channel, fill } = entry;
    return [name, (...args: unknown[]) => send(channel, fill ? fill(...args) : args)];
  });
  return Object.fromEntries(entries);
}
