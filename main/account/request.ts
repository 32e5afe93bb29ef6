/** Sends every request to the account service. */
import { hostname } from "node:os";
import { setTimeout as pause, setImmediate } from "node:timers/promises";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { PROGRAM_KEY_HEADER } from "../../domain/api/identity.ts";
import { MAYBE_SAVED, UNTRUSTED_CERTIFICATE } from "../../domain/errors.ts";
import program from "../../package.json" with { type: "json" };
import { sendAgainIfLate, whenReadIsLate, whenRepeatable } from "./send-again.ts";
import {
  configuredService,
  isRestarting,
  keyForService,
  serviceAddress,
} from "./service-process.ts";
import {
  abortIfSilent,
  checkService,
  NoAnswerError,
  READ_TIMEOUT_MS,
  SHORT_CHECK_TIMEOUT_MS,
  SILENT,
} from "./silence.ts";
import { streamingFetch } from "./streaming-fetch.ts";

interface Request extends Omit<RequestInit, "body"> {
  // `RequestInit` can't be used: in tests of pages it is the browser's type, which doesn't allow a body in pieces.
  body?: string | AsyncIterable<Uint8Array>;
  headers?: Record<string, string>;
  /**
   * The time until the reply has to begin. A GET has a default. Writes have none, because the service may still be
   * working on them: they wait as long as the service answers other requests.
   */
  timeoutMs?: number;
  /** True for reads, and for writes that the service does only once, although it gets them twice. */
  mayRepeat?: boolean;
  /** Gets a reply that is too long for memory. It starts again if the request is repeated. */
  take?: (content: ReadableStream<Uint8Array>) => Promise<void>;
}

/** Backups and other long replies may first wait for other long work. */
export const LONG_READ_TIMEOUT_MS = 180_000;

/** A proxy answered instead of the service, which is restarting or doesn't run. */
class ServiceAwayError extends Error {
  constructor() {
    super("The account service is away. It may be starting again: try in a moment.");
  }
}

/** Only a newer program uses paths, tables and columns that the service doesn't know. */
export const OUTDATED =
  "The account service is older than this program, and needs to be updated by whoever runs it.";

/** The address of the service, if it didn't answer the last request. */
let silentAddress: string | undefined;

export interface ServiceReply {
  ok: boolean;
  status: number;
  contentType: string | null;
  /** The pieces aren't joined, because copying a long reply is slow. */
  pieces: Uint8Array[];
}

/** Shown in the list of places where the account is signed in. */
const USER_AGENT = `Halvery/${program.version} (${encodeURIComponent(hostname())})`;

/** Characters. A longer write may just take its time on a slow line. */
const MAX_REPEATED_LENGTH = 100_000;
const RETRY_PAUSE_MS = 100;
const MAX_RETRIES = 100;

/**
 * Repeats a request only if the service can't have got it, because it is restarting. Reads are also repeated while a
 * proxy says that the service is away.
 */
export async function requestService(
  path: string,
  { timeoutMs, mayRepeat = false, take, ...init }: Request = {},
): Promise<ServiceReply> {
  const key = keyForService();
  const headers = {
    "user-agent": USER_AGENT,
    ...(key && { [PROGRAM_KEY_HEADER]: key }),
    ...init.headers,
  };
  const readTimeout = take ? LONG_READ_TIMEOUT_MS : READ_TIMEOUT_MS;
  const limit = timeoutMs ?? (init.method === "GET" ? readTimeout : undefined);
  for (let retries = 0; ; retries++) {
    const base = await serviceAddress();
    // If the last request waited in vain, check first, so that the user doesn't wait so long again.
    if (silentAddress === base && !(await checkService(base, SHORT_CHECK_TIMEOUT_MS)).isThere)
      throw new NoAnswerError(SILENT);
    silentAddress = undefined;
    const { body } = init;
    try {
      const response = await abortIfSilent(
        limit,
        limit === undefined ? base : undefined,
        (silence, otherReply) => {
          const signal = AbortSignal.any(init.signal ? [silence, init.signal] : [silence]);
          const sendAnew = (signal: AbortSignal) =>
            streamingFetch(base + path, { method: init.method, headers, signal, body });
          if (typeof body === "object") return sendAnew(signal);
          const send = (signal: AbortSignal) =>
            fetch(base + path, { ...init, headers, signal } as RequestInit);
          const isSmall = (body?.length ?? 0) <= MAX_REPEATED_LENGTH;
          // The connections to the service on this computer are never lost.
          if (!mayRepeat || !isSmall || !configuredService()) return send(signal);
          const whenLate = (isOver: Promise<true>) =>
            limit === undefined
              ? whenRepeatable(headers, otherReply)
              : whenReadIsLate(base, isOver);
          return sendAgainIfLate(signal, whenLate, [send, sendAnew]);
        },
      );
      const { ok, status, body: content } = response;
      const contentType = response.headers.get("content-type");
      // The service itself returns errors as JSON, so this reply is from a proxy.
      if ([502, 503, 504].includes(status) && !contentType?.includes("json")) {
        await content?.cancel();
        // The proxy has given up waiting, but the service may still be working, for example on a large backup.
        if (status === 504 && limit === undefined) throw new Error(MAYBE_SAVED);
        throw new ServiceAwayError();
      }
      if (take && ok && content) {
        await take(content);
        return { ok, status, contentType, pieces: [] };
      }
      return { ok, status, contentType, pieces: await readPieces(content) };
    } catch (error) {
      const reason = (error as { cause?: { code?: string } }).cause?.code;
      const isUnreachable = reason === "UND_ERR_CONNECT_TIMEOUT";
      if (isUnreachable || error instanceof NoAnswerError) silentAddress = base;
      if (isUnreachable) throw new NoAnswerError(SILENT);
      if (reason && CERTIFICATE_ERROR.test(reason)) {
        if (!trustSystemCertificates()) throw new NoAnswerError(UNTRUSTED_CERTIFICATE);
        continue;
      }
      if (limit === undefined && reason && BROKEN_CONNECTION.test(reason))
        throw new Error(MAYBE_SAVED);
      const mayComeBack =
        error instanceof ServiceAwayError
          ? limit !== undefined
          : reason === "ECONNREFUSED" && isRestarting();
      if (!mayComeBack || retries === MAX_RETRIES) throw error;
    }
    await pause(RETRY_PAUSE_MS);
  }
}

const BROKEN_CONNECTION = /^(UND_ERR_SOCKET|ECONNRESET|EPIPE)$/;
const CERTIFICATE_ERROR = /CERT|LEAF_SIGNATURE|HOSTNAME|INVALID_CA/;

let trustsSystemCertificates = false;

/** A company may have a certificate that only its own computers trust. Returns false if these are trusted already. */
function trustSystemCertificates(): boolean {
  if (trustsSystemCertificates) return false;
  trustsSystemCertificates = true;
  setDefaultCACertificates([...getCACertificates("default"), ...getCACertificates("system")]);
  return true;
}

const MAX_BLOCKING_MS = 10;

/** Pauses regularly, because otherwise a long reply would block everything else. */
async function readPieces(body: ReadableStream<Uint8Array> | null): Promise<Uint8Array[]> {
  const pieces: Uint8Array[] = [];
  let start = performance.now();
  for await (const piece of body ?? []) {
    pieces.push(piece);
    if (performance.now() - start < MAX_BLOCKING_MS) continue;
    await setImmediate();
    start = performance.now();
  }
  return pieces;
}

export function describeFetchError(error: unknown): string {
  if (!(error instanceof Error)) return "Network error";
  const cause = error.cause as { code?: string; message?: string } | undefined;
  const detail = cause?.code || cause?.message;
  return detail ? `${error.message} (${detail})` : error.message;
}

export function bytesOf({ pieces }: ServiceReply): Buffer<ArrayBuffer> {
  return Buffer.concat(pieces);
}

export function textOf(reply: ServiceReply): string {
  return bytesOf(reply).toString();
}

export function jsonOf(reply: ServiceReply): unknown {
  const text = textOf(reply);
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}
