/** Controls a browser that was started with `--remote-debugging-pipe`. */
import type { ChildProcess } from "node:child_process";
import type { Readable, Writable } from "node:stream";

export interface DevtoolsPipe {
  /** Rejects with the browser's message, or if the browser ends before it answers. */
  send<T = unknown>(method: string, params?: object, sessionId?: string): Promise<T>;
  /** Receives the events of all sessions. Returns a function that stops listening. */
  onEvent(listener: (event: DevtoolsEvent) => void): () => void;
  readonly closed: Promise<void>;
}

export interface DevtoolsEvent {
  method: string;
  params: Record<string, unknown>;
  sessionId?: string;
}

interface Reply {
  id: number;
  result?: unknown;
  error?: { message: string };
}

/** The browser reads from descriptor 3, and writes to descriptor 4. */
export const PIPE_STDIO = ["ignore", "ignore", "ignore", "pipe", "pipe"] as const;

export function connectPipe(browser: ChildProcess): DevtoolsPipe {
  const input = browser.stdio[3] as Writable;
  const output = browser.stdio[4] as Readable;
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Set<(event: DevtoolsEvent) => void>();
  let lastId = 0;
  let ended = false;

  const closed = new Promise<void>((resolve) => {
    const end = () => {
      ended = true;
      for (const { reject } of waiting.values()) reject(new Error("The browser has ended."));
      waiting.clear();
      resolve();
    };
    output.on("close", end);
    browser.on("error", end);
  });
  // Writing to a browser that has just ended fails. `closed` reports that already.
  input.on("error", () => {});
  output.on("error", () => {});
  readMessages(output, (text) => {
    const message = JSON.parse(text) as Reply | DevtoolsEvent;
    if (!("id" in message)) {
      for (const listener of listeners) listener(message);
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) request?.reject(new Error(message.error.message));
    else request?.resolve(message.result);
  });

  return {
    closed,
    onEvent(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    send: <T>(method: string, params: object = {}, sessionId?: string) =>
      new Promise<T>((resolve, reject) => {
        if (ended) {
          reject(new Error("The browser has ended."));
          return;
        }
        const id = ++lastId;
        waiting.set(id, { resolve: resolve as (value: unknown) => void, reject });
        input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      }),
  };
}

function readMessages(stream: Readable, onMessage: (text: string) => void): void {
  let parts: Buffer[] = [];
  stream.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      onMessage(Buffer.concat([...parts, chunk.subarray(start, end)]).toString());
      parts = [];
      start = end + 1;
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
}
