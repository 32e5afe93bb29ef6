/** The main process's side of the contract: one handler for each operation, one reply for each request. */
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
import { presentIn, wordsOf } from "./result.ts";

type Handler = (...args: unknown[]) => unknown;

export interface Endpoint {
  readonly handlers: Map<string, Handler>;
}

export function createEndpoint(): Endpoint {
  return { handlers: new Map() };
}

interface ServeOptions {
  /** Groups that answer their own failures keep the log free of them. */
  logFailures?: boolean;
}

/** Registers the handlers of one group; nested groups are served by calls of their own. */
export function serve<G extends Group>(
  endpoint: Endpoint,
  group: G,
  handlers: Handlers<G>,
  { logFailures = true }: ServeOptions = {},
): void {
  for (const [name, entry] of Object.entries(group)) {
    if (!isOperation(entry) || "route" in entry) continue;
    answerWith(endpoint, entry, (handlers as Record<string, Handler>)[name], logFailures);
  }
}

/** Registers the handlers of all operations that are only passed on, wherever they stand in the contract. */
export function serveForwarded(endpoint: Endpoint, tree: Group): void {
  for (const entry of Object.values(tree)) {
    if (!isOperation(entry)) serveForwarded(endpoint, entry);
    else if ("route" in entry) {
      answerWith(endpoint, entry, forwardingHandler(entry), entry.fallback === undefined);
    }
  }
}

function answerWith(
  endpoint: Endpoint,
  { channel }: Operation,
  handler: Handler | undefined,
  logFailures: boolean,
): void {
  if (!handler || endpoint.handlers.has(channel)) {
    throw new Error(`${channel} needs exactly one handler`);
  }
  endpoint.handlers.set(channel, logFailures ? logged(channel, handler) : handler);
}

function logged(channel: string, handler: Handler): Handler {
  return async (...args) => {
    try {
      return await handler(...args);
    } catch (error) {
      // What the service refuses is told on the screen. In the terminal it would look like a fault of the program.
      const isRefusal =
        error instanceof WorkerApiError && error.status >= 400 && error.status < 500;
      console[isRefusal ? "debug" : "error"](`[IPC] ${channel}:`, error);
      throw error;
    }
  };
}

/** What speaks with one page. */
export interface Connection {
  receive(frame: Uint8Array): Promise<void>;
  close(): void;
}

/** So many pieces of a list are on their way at once: the page never waits, and other answers soon pass. */
const PIECES_AHEAD = 32;

/** An answer on its way to the page. */
interface Flow {
  read: number;
  /** Aborted when the page needs it no more. */
  unneeded: AbortController;
  /** Called when one of these changes. */
  goOn(): void;
}

export function connectPage(
  endpoint: Endpoint,
  send: (frame: Uint8Array<ArrayBuffer>) => void,
): Connection {
  const flows = new Map<number, Flow>();
  const reply = (message: ReplyMessage) => send(encodeFrame(message));

  async function answer({ id, channel, args }: RequestMessage): Promise<void> {
    const flow: Flow = { read: 0, unneeded: new AbortController(), goOn() {} };
    flows.set(id, flow);
    try {
      const handler = endpoint.handlers.get(channel);
      if (!handler) throw new Error(`Nothing answers ${channel}.`);
      const value = await handler(...args);
      if (value instanceof JsonText) {
        const take = (pieces: AsyncIterable<Uint8Array>) =>
          sendPieces(id, pieces, flow, value.names);
        const { signal } = flow.unneeded;
        await logged(channel, () =>
          value.read(take, signal).catch((error) => {
            if (!signal.aborted) throw error;
          }),
        )();
        reply({ id, complete: true });
      } else reply({ id, value });
    } catch (error) {
      reply({ id, error: failureOf(error) });
    } finally {
      flows.delete(id);
    }
  }

  async function sendPieces(
    id: number,
    pieces: AsyncIterable<Uint8Array>,
    flow: Flow,
    names: string[] | undefined,
  ): Promise<void> {
    let piece = 0;
    flow.read = 0;
    for await (const text of pieces) {
      reply({ id, piece, text, ...(piece === 0 && names && { names }) });
      piece++;
      while (piece - flow.read >= PIECES_AHEAD && !flow.unneeded.signal.aborted) {
        await new Promise<void>((resolve) => {
          flow.goOn = resolve;
        });
      }
      // Leaving the loop ends the list at its source.
      if (flow.unneeded.signal.aborted) return;
    }
  }

  return {
    async receive(frame) {
      const message = decodeFrame(frame) as RequestMessage | ProgressMessage;
      if ("channel" in message) return runInCurrentSession(() => answer(message));
      const flow = flows.get(message.id);
      if (!flow) return;
      if ("read" in message) flow.read = message.read;
      else flow.unneeded.abort();
      flow.goOn();
    },
    close() {
      for (const flow of flows.values()) {
        flow.unneeded.abort();
        flow.goOn();
      }
    },
  };
}

function failureOf(error: unknown): Failure {
  if (!(error instanceof Error)) return { message: String(error) };
  const { code, count } = error as Error & Record<"code" | "count", unknown>;
  return {
    message: wordsOf(error),
    ...(typeof code === "string" && code ? { code } : {}),
    ...(typeof count === "number" ? { count } : {}),
    ...presentIn(error),
  };
}
