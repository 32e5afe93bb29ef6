/** The main process's side of the contract: one handler for each operation, one reply for each request. */
import { encodeFrame, encodeTextFrame, JsonText } from "../../bridge/frame.ts";
import type { Failure, ReplyMessage, RequestMessage } from "../../bridge/messages.ts";
import { type Group, type Handlers, isOperation } from "../../bridge/operation.ts";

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
    if (!isOperation(entry) || !entry.served) continue;
    const { channel } = entry;
    const handler = (handlers as Record<string, Handler>)[name];
    if (!handler || endpoint.handlers.has(channel)) {
      throw new Error(`${channel} needs exactly one handler`);
    }
    endpoint.handlers.set(channel, logFailures ? logged(channel, handler) : handler);
  }
}

function logged(channel: string, handler: Handler): Handler {
  return async (...args) => {
    try {
      return await handler(...args);
    } catch (error) {
      console.error(`[IPC] ${channel}:`, error);
      throw error;
    }
  };
}

/** Answers a request of the page with one frame, in pieces; never rejects. */
export async function answer(endpoint: Endpoint, request: RequestMessage): Promise<Uint8Array[]> {
  const { id, channel, args } = request;
  try {
    const handler = endpoint.handlers.get(channel);
    if (!handler) throw new Error(`Nothing answers ${channel}.`);
    const value = await handler(...args);
    if (value instanceof JsonText) return encodeTextFrame({ id }, value);
    return [encodeFrame({ id, value } satisfies ReplyMessage)];
  } catch (error) {
    return [encodeFrame({ id, error: failureOf(error) } satisfies ReplyMessage)];
  }
}

function failureOf(error: unknown): Failure {
  if (!(error instanceof Error)) return { message: String(error) };
  const { message, code, count, body } = error as Error &
    Record<"code" | "count" | "body", unknown>;
  const present = (body as Partial<Failure> | null | undefined)?.present;
  return {
    message,
    ...(typeof code === "string" && code ? { code } : {}),
    ...(typeof count === "number" ? { count } : {}),
    ...(present ? { present } : {}),
  };
}
