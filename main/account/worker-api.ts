/** The REST API of the account service, for all writes of records and many reads. */
import { setTimeout as pause } from "node:timers/promises";
import { MAYBE_SAVED } from "../../domain/errors.ts";
import { REQUEST_ID_HEADER } from "../../domain/repeated.ts";
import { isDiskFull } from "../../domain/storage-faults.ts";
import {
  bytesOf,
  describeFetchError,
  jsonOf,
  OUTDATED,
  requestService,
  type ServiceReply,
  textOf,
} from "./request.ts";
import { withRequestId } from "./request-ids.ts";
import { endSession, loadSessionToken } from "./session.ts";
import { NoAnswerError } from "./silence.ts";

export class WorkerApiError extends Error {
  override readonly name = "WorkerApiError";
  /** 0 when there was no reply. */
  readonly status: number;
  readonly code: string;
  /** The parsed reply, or null. */
  readonly body: unknown;
  readonly count: number | undefined;
  constructor(status: number, code: string, message: string, body: unknown = null) {
    super(message);
    this.status = status;
    this.code = code;
    this.body = body;
    this.count = (body as { count?: number } | null)?.count;
  }
}

export interface WorkerOptions {
  method?: "GET" | "POST" | "PUT" | "PATCH" | "DELETE";
  /** Missing values and empty texts are left out. */
  query?: Record<string, string | number | boolean | null | undefined>;
  body?: object | JsonPieces;
  /** What the user entered, if the body of a POST also has other data (`request-ids.ts`). */
  userInput?: unknown;
}

/** A body that is too large for memory. It is read again if the request is repeated. */
export interface JsonPieces {
  [Symbol.asyncIterator](): AsyncIterator<Uint8Array>;
}

/**
 * Returns null for an empty reply. Each POST gets an id, so that the service does it only once, even if it is repeated.
 */
export async function workerApi<Reply = unknown>(
  path: string,
  { method = "GET", query = {}, body, userInput }: WorkerOptions = {},
): Promise<Reply> {
  if (typeof body === "string") {
    const text = `workerApi ${path}: pass the body as an object, not a JSON string`;
    throw new WorkerApiError(0, "BODY_PRE_ENCODED", text);
  }
  const has = (name: string) => body !== undefined && name in body;
  const json = body && (Symbol.asyncIterator in body ? body : JSON.stringify(body));
  const request = { address: withQuery(path, query), body: json };
  const hasId = typeof json === "object" || has("request_id") || has("id");
  if (method === "POST" && !hasId) {
    const content = [request.address, userInput ?? json];
    return jsonOf(
      await withRequestId(content, (requestId) => send(method, path, { ...request, requestId })),
    ) as Reply;
  }
  const mayRepeat = WORKER_RETRY_METHODS.includes(method) || has("request_id");
  return jsonOf(await send(method, path, { ...request, mayRepeat })) as Reply;
}

export async function workerApiDataUrl(path: string): Promise<string> {
  const reply = await send("GET", path);
  const type = (reply.contentType ?? "application/octet-stream").split(";")[0]?.trim();
  return `data:${type};base64,${bytesOf(reply).toString("base64")}`;
}

export async function workerApiText(path: string): Promise<string> {
  return textOf(await send("GET", path));
}

export async function workerApiBytes(path: string): Promise<Uint8Array<ArrayBuffer>> {
  return bytesOf(await send("GET", path));
}

/** Reads a long reply in pieces. The request is sent when the first one is read. */
export async function* workerApiPieces(path: string): AsyncGenerator<Uint8Array> {
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
  const sent = send("GET", path, { take: (content) => content.pipeTo(writable), mayRepeat: false });
  sent.catch((error) => writable.abort(error)).catch(() => {});
  yield* readable;
  await sent;
}

interface SendOptions {
  /** The path with its query. */
  address?: string;
  body?: string | JsonPieces;
  take?: (content: ReadableStream<Uint8Array>) => Promise<void>;
  mayRepeat?: boolean;
  requestId?: string;
}

async function send(
  method: string,
  path: string,
  { address = path, body, take, mayRepeat = true, requestId }: SendOptions = {},
): Promise<ServiceReply> {
  const token = loadSessionToken();
  if (!token) throw new WorkerApiError(401, "NOT_SIGNED_IN", "Not signed in");
  assertSafeWorkerPath(path);
  const headers: Record<string, string> = { authorization: `Bearer ${token}` };
  if (body !== undefined) headers["content-type"] = "application/json";
  if (requestId) headers[REQUEST_ID_HEADER] = requestId;

  const sentAt = Date.now();
  const isRemembered = () => !requestId || Date.now() - sentAt < REMEMBERED_MS;
  const reply = await withRetries(
    () => mayRepeat && isRemembered(),
    `${method} ${path}`,
    () => requestService(address, { method, headers, body, duplex: "half", take, mayRepeat }),
  );
  if (reply.ok) return reply;
  const content = jsonOf(reply);
  assertSessionLasts(token, reply.status, content);
  const { error, message } = (content ?? {}) as { error?: string; message?: string };
  const isUnknown = reply.status === 404 && message?.startsWith("There is nothing at ");
  // Without a message, the reply is from a proxy.
  const fallback = reply.status === 413 ? TOO_LARGE_FOR_PROXY : `HTTP ${reply.status}`;
  const text = isUnknown ? OUTDATED : message || fallback;
  throw new WorkerApiError(reply.status, error || "HTTP_ERROR", text, content);
}

/** Refuses "..", because paths contain ids from outside, which must not lead to another path. */
function assertSafeWorkerPath(path: string): void {
  const segments = (path.split(/[?#]/)[0] ?? "").split(/[/\\]/);
  if (segments.some((segment) => /^\.{1,2}$/.test(segment.replace(/%2e/gi, ".")))) {
    throw new WorkerApiError(400, "BAD_PATH", "Invalid request path");
  }
}

function withQuery(path: string, query: NonNullable<WorkerOptions["query"]>): string {
  const present = Object.entries(query).filter(([, value]) => (value ?? "") !== "");
  if (present.length === 0) return path;
  const { pathname, searchParams } = new URL(path, "http://service");
  for (const [name, value] of present) searchParams.set(name, String(value));
  return `${pathname}?${searchParams}`;
}

const TOO_LARGE_FOR_PROXY =
  "The server in front of the account service takes nothing so large. Whoever runs it can change that.";
const WORKER_RETRY_METHODS = ["GET", "PUT", "PATCH", "DELETE"];
const WORKER_MAX_TRIES = 3;

/** Older services forget the id of most requests after this time, and would do the work again. */
const REMEMBERED_MS = 10_000;

/** `description` is for the log. */
export async function withRetries(
  mayRepeat: () => boolean,
  description: string,
  request: () => Promise<ServiceReply>,
): Promise<ServiceReply> {
  let reason = "";
  for (let n = 1; ; n++) {
    try {
      return await request();
    } catch (error) {
      // Nobody needs the reply any more.
      if (error instanceof Error && error.name === "AbortError") throw error;
      // The reply arrived, but couldn't be saved.
      if (isDiskFull(error)) throw error;
      // Keep this reason, because an earlier try may have succeeded.
      if (reason !== MAYBE_SAVED) reason = describeFetchError(error);
      if (n === WORKER_MAX_TRIES || !mayRepeat() || error instanceof NoAnswerError) {
        throw new WorkerApiError(0, "NETWORK", reason);
      }
      console.warn(`[workerApi] ${description} — ${reason}; retry ${n}/${WORKER_MAX_TRIES - 1}`);
      await pause(200 * n + Math.floor(Math.random() * 120));
    }
  }
}

/** Deletes the token and throws if the session has ended. Other 401s, such as a wrong password, keep it. */
export function assertSessionLasts(token: string, status: number, reply: unknown): void {
  const { error, message } = (reply ?? {}) as { error?: unknown; message?: unknown };
  if (status !== 401 || error !== "UNAUTHORIZED") return;
  if (
    !/^(Missing bearer token|Token invalid or expired|Token missing subject|Session ended)/.test(
      String(message),
    )
  ) {
    return;
  }
  endSession(token);
  const text = "Session invalid or expired. Sign in again.";
  throw new WorkerApiError(401, "UNAUTHORIZED", text, reply);
}
