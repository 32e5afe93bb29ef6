/** The main process's side of the contract. Each request gets one reply. */
import { decodeFrame, encodeFrame } from "../../bridge/frame.ts";
import { JsonText } from "../../bridge/json-text.ts";
import type {
  Failure,
  ProgressMessage,
  ReplyMessage,
  RequestMessage,
} from "../../bridge/messages.ts";
import { type Group, type Handlers, isOperation, type Operation } from "../../bridge/operation.ts";
import { runInCurrentSession } from "../account/session.ts";
import { WorkerApiError } from "../account/worker-api.ts";
import { forwardingHandler } from "./forward.ts";
import { changedValues, errorMessage } from "./result.ts";

type Handler = (...args: unknown[]) => unknown;

export interface Endpoint {
  readonly handlers: Map<string, Handler>;
}

export function createEndpoint(): Endpoint {
  return { handlers: new Map() };
}

interface ServeOptions {
  /** False for groups whose handlers return errors to the page. */
  logFailures?: boolean;
}

/** Call it again for each nested group. */
export function serve<G extends Group>(
  endpoint: Endpoint,
  group: G,
  handlers: Handlers<G>,
  { logFailures = true }: ServeOptions = {},
): void {
  for (const [name, entry] of Object.entries(group)) {
    if (!isOperation(entry) || "route" in entry) continue;
    registerHandler(endpoint, entry, (handlers as Record<string, Handler>)[name], logFailures);
  }
}

export function serveForwarded(endpoint: Endpoint, tree: Group): void {
  for (const entry of Object.values(tree)) {
    if (!isOperation(entry)) serveForwarded(endpoint, entry);
    else if ("route" in entry) {
      registerHandler(endpoint, entry, forwardingHandler(entry), entry.fallback === undefined);
    }
  }
}

function registerHandler(
  endpoint: Endpoint,
  { channel }: Operation,
  handler: Handler | undefined,
  logFailures: boolean,
): void {
  if (!handler || endpoint.handlers.has(channel)) {
    throw new Error(`${channel} needs exactly one handler`);
  }
  endpoint.handlers.set(channel, logFailures ? withErrorLog(channel, handler) : handler);
}

function withErrorLog(channel: string, handler: Handler): Handler {
  return async (...args) => {
    try {
      return await handler(...args);
    } catch (error) {
      // The page shows these errors. Log them only for developers, because the program works correctly.
      const isRefusal =
        error instanceof WorkerApiError && error.status >= 400 && error.status < 500;
      console[isRefusal ? "debug" : "error"](`[IPC] ${channel}:`, error);
      throw error;
    }
  };
}

export interface PageConnection {
  receive(frame: Uint8Array): Promise<void>;
  close(): void;
}

/** The maximum of unread pieces. With more, other replies would wait behind a long list. */
const MAX_PIECES_AHEAD = 32;

/** A reply that isn't complete yet. */
interface OpenReply {
  read: number;
  /** Aborts when the page doesn't need the reply any more. */
  unneeded: AbortController;
  /** Call it after each change of `read` or `unneeded`. */
  resume(): void;
}

export function connectPage(
  endpoint: Endpoint,
  send: (frame: Uint8Array<ArrayBuffer>) => void,
): PageConnection {
  const openReplies = new Map<number, OpenReply>();
  const reply = (message: ReplyMessage) => send(encodeFrame(message));

  async function handleRequest({ id, channel, args }: RequestMessage): Promise<void> {
    const openReply: OpenReply = { read: 0, unneeded: new AbortController(), resume() {} };
    openReplies.set(id, openReply);
    try {
      const handler = endpoint.handlers.get(channel);
      if (!handler) throw new Error(`Nothing answers ${channel}.`);
      const value = await handler(...args);
      if (value instanceof JsonText) {
        const take = (pieces: AsyncIterable<Uint8Array>) =>
          sendPieces(id, pieces, openReply, value.names);
        const { signal } = openReply.unneeded;
        await withErrorLog(channel, () =>
          value.read(take, signal).catch((error) => {
            if (!signal.aborted) throw error;
          }),
        )();
        reply({ id, complete: true });
      } else reply({ id, value });
    } catch (error) {
      reply({ id, error: toFailure(error) });
    } finally {
      openReplies.delete(id);
    }
  }

  async function sendPieces(
    id: number,
    pieces: AsyncIterable<Uint8Array>,
    openReply: OpenReply,
    names: string[] | undefined,
  ): Promise<void> {
    let piece = 0;
    openReply.read = 0;
    for await (const text of pieces) {
      reply({ id, piece, text, ...(piece === 0 && names && { names }) });
      piece++;
      while (piece - openReply.read >= MAX_PIECES_AHEAD && !openReply.unneeded.signal.aborted) {
        await new Promise<void>((resolve) => {
          openReply.resume = resolve;
        });
      }
      // Leaving the loop also stops the service from sending more.
      if (openReply.unneeded.signal.aborted) return;
    }
  }

  return {
    async receive(frame) {
      const message = decodeFrame(frame) as RequestMessage | ProgressMessage;
      if ("channel" in message) return runInCurrentSession(() => handleRequest(message));
      const openReply = openReplies.get(message.id);
      if (!openReply) return;
      if ("read" in message) openReply.read = message.read;
      else openReply.unneeded.abort();
      openReply.resume();
    },
    close() {
      for (const openReply of openReplies.values()) {
        openReply.unneeded.abort();
        openReply.resume();
      }
    },
  };
}

function toFailure(error: unknown): Failure {
  if (!(error instanceof Error)) return { message: String(error) };
  const { code, count } = error as Error & Record<"code" | "count", unknown>;
  return {
    message: errorMessage(error),
    ...(typeof code === "string" && code ? { code } : {}),
    ...(typeof count === "number" ? { count } : {}),
    ...changedValues(error),
  };
}
