/** The page's `api`: the contract as functions over one socket. */
import { type Bridge, contract } from "./contract/index.ts";
import { decodeFrame, encodeFrame } from "./frame.ts";
import { type ListReader, listReader } from "./json-text.ts";
import type { ProgressMessage, PushMessage, ReplyMessage, RequestMessage } from "./messages.ts";
import { type Group, isOperation } from "./operation.ts";

/** What the client needs of a WebSocket. */
export interface Socket {
  send(frame: Uint8Array<ArrayBuffer>): void;
  onFrame(listener: (frame: Uint8Array) => void): void;
  onClose(listener: () => void): void;
}

/** The main process holds still while it takes a frame in, and closes the socket over one of 100 MB. */
const LARGEST_FRAME = 64 * 1024 * 1024;
const TOO_LARGE = "This file is too large to be dropped here. Choose it with Browse instead.";
const CLOSED = "Halvery was closed. Start it again to go on.";

type Listener = (...args: unknown[]) => void;
type Send = (channel: string, args: unknown[]) => Promise<unknown>;

interface Waiting {
  resolve(value: unknown): void;
  reject(error: Error): void;
  list?: ListReader;
}

let unneeded: AbortSignal | undefined;

/**
 * Drops the answers to what `ask` requests as soon as the signal says so: their promises reject with its reason, and
 * the rest of a long list stays where it is.
 *
 *   const contacts = await neededUntil(signal, () => api.contacts.list());
 */
export function neededUntil<T>(signal: AbortSignal, ask: () => T): T {
  const outer = unneeded;
  unneeded = signal;
  try {
    return ask();
  } finally {
    unneeded = outer;
  }
}

export function createBridge(socket: Socket): Bridge {
  const waiting = new Map<number, Waiting>();
  const listeners = new Map<string, Set<Listener>>();
  let lastId = 0;
  let closed = false;

  socket.onFrame((frame) => {
    const message = decodeFrame(frame) as ReplyMessage | PushMessage;
    if ("push" in message) {
      for (const listener of listeners.get(message.push) ?? []) listener(...message.args);
      return;
    }
    const request = waiting.get(message.id);
    if (!request) return;
    if ("text" in message) {
      const { id, piece, text, names } = message;
      if (piece === 0) request.list = listReader(names);
      request.list?.add(text);
      // The next ones come only now, so that the page can draw and other answers pass in between.
      tell({ id, read: piece + 1 });
      return;
    }
    waiting.delete(message.id);
    if ("error" in message) request.reject(Object.assign(new Error(), message.error));
    else request.resolve("complete" in message ? request.list?.end() : message.value);
  });
  socket.onClose(() => {
    closed = true;
    for (const request of waiting.values()) request.reject(new Error(CLOSED));
    waiting.clear();
  });

  const tell = (message: ProgressMessage) => socket.send(encodeFrame(message));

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
      if (frame.length > LARGEST_FRAME) throw new Error(TOO_LARGE);
      waiting.set(id, { resolve, reject });
      socket.send(frame);
      signal?.addEventListener("abort", () => {
        if (!waiting.delete(id)) return;
        reject(signal.reason);
        tell({ id, dropped: true });
      });
    });

  const api = bindTree(contract, send) as Bridge;
  return {
    ...api,
    auth: {
      ...api.auth,
      onProtocolCallback(listener: (url: string) => void) {
        const known = listeners.get("auth:protocolCallback") ?? new Set();
        listeners.set("auth:protocolCallback", known.add(listener as Listener));
      },
      removeProtocolCallback() {
        listeners.delete("auth:protocolCallback");
      },
    },
  };
}

/** A tree of functions from a tree of operations. */
function bindTree(tree: Group, send: Send): Record<string, unknown> {
  const entries = Object.entries(tree).map(([name, entry]): [string, unknown] => {
    if (!isOperation(entry)) return [name, bindTree(entry, send)];
    const { channel, fill } = entry;
    return [name, (...args: unknown[]) => send(channel, fill ? fill(...args) : args)];
  });
  return Object.fromEntries(entries);
}
