/** Every request to the account service goes out here. */
import { hostname } from "node:os";
import { setTimeout as pause, setImmediate } from "node:timers/promises";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { PROGRAM_KEY_HEADER } from "../../domain/api/identity.ts";
import { MAYBE_DONE, UNTRUSTED } from "../../domain/errors.ts";
import program from "../../package.json" with { type: "json" };
import { patientFetch } from "./patient-fetch.ts";
import { isRestarting, serviceAddress, shownKey } from "./service-process.ts";

interface Request extends Omit<RequestInit, "body"> {
  /** Browsers take no pieces, and their types, with which tests of pages are checked, know of none. */
  body?: string | AsyncIterable<Uint8Array>;
  headers?: Record<string, string>;
  /**
   * Milliseconds until the reply has to begin. Only reads have a limit, and a GET has it by itself: a write may be under
   * way all the same, and is waited for as long as the service answers anything.
   */
  patience?: number;
  /** Takes the content of a good reply that is too long for memory; from the beginning when the request is repeated. */
  take?: (content: ReadableStream<Uint8Array>) => Promise<void>;
}

export const READING_PATIENCE = 30_000;
/** What is too long for memory may first have to wait for other imports, exports and backups. */
export const LONG_PATIENCE = 180_000;

/** The service hangs, or its computer can't be reached: asking again would only make the user wait longer. */
export class NoAnswerError extends Error {}

/** A proxy answered in place of the service, which is being started again or stands still. */
class AwayError extends Error {
  constructor() {
    super("The account service is away. It may be starting again: try in a moment.");
  }
}

/** A name or a place that it doesn't know yet is asked for only by a program that is newer. */
export const OUTDATED =
  "The account service is older than this program, and needs to be updated by whoever runs it.";

const SILENT = "The account service doesn't answer.";

/** The address from which silence was the last that was heard. */
let silent: string | undefined;

export interface ServiceReply {
  /** A status from 200 to 299. */
  ok: boolean;
  status: number;
  contentType: string | null;
  /** The content as it came in; a long one is slow to copy. */
  pieces: Uint8Array[];
}

/** Names this computer in the list of places where the account is signed in. */
const USER_AGENT = `Halvery/${program.version} (${encodeURIComponent(hostname())})`;

const PAUSE = 100;
const MOST_PAUSES = 100;

/**
 * Sends a request once, and answers when the whole reply is there. One that found the port closed has surely not been
 * delivered: while our own service is being started again, it waits for it.
 */
export async function requestService(
  path: string,
  { patience, take, ...init }: Request = {},
): Promise<ServiceReply> {
  const key = shownKey();
  const headers = {
    "user-agent": USER_AGENT,
    ...(key && { [PROGRAM_KEY_HEADER]: key }),
    ...init.headers,
  };
  const reading = take ? LONG_PATIENCE : READING_PATIENCE;
  const limit = patience ?? (init.method === "GET" ? reading : undefined);
  for (let pauses = 0; ; pauses++) {
    const base = await serviceAddress();
    // One long wait is enough.
    if (silent === base && !(await answers(base, SHORT_PATIENCE))) throw new NoAnswerError(SILENT);
    silent = undefined;
    const { body } = init;
    try {
      const response = await begun(limit, limit === undefined ? base : undefined, (patient) => {
        const signal = AbortSignal.any([patient, init.signal].flatMap((one) => one ?? []));
        return typeof body === "object"
          ? patientFetch(base + path, { method: init.method, headers, signal, body })
          : fetch(base + path, { ...init, headers, signal } as RequestInit);
      });
      const { ok, status, body: answer } = response;
      const contentType = response.headers.get("content-type");
      // The service itself says in JSON what is wrong.
      if ([502, 503, 504].includes(status) && !contentType?.includes("json")) {
        await answer?.cancel();
        // A proxy has waited for its end in vain, and the service goes on, as with a large backup.
        if (status === 504 && limit === undefined) throw new Error(MAYBE_DONE);
        throw new AwayError();
      }
      if (take && ok && answer) {
        await take(answer);
        return { ok, status, contentType, pieces: [] };
      }
      return { ok, status, contentType, pieces: await piecesOf(answer) };
    } catch (error) {
      const reason = (error as { cause?: { code?: string } }).cause?.code;
      const isUnreachable = reason === "UND_ERR_CONNECT_TIMEOUT";
      if (isUnreachable || error instanceof NoAnswerError) silent = base;
      if (isUnreachable) throw new NoAnswerError(SILENT);
      if (reason && CERTIFICATE.test(reason)) {
        if (!trustSystem()) throw new NoAnswerError(UNTRUSTED);
        continue;
      }
      if (limit === undefined && reason && BROKEN.test(reason)) throw new Error(MAYBE_DONE);
      const mayComeBack =
        error instanceof AwayError
          ? limit !== undefined
          : reason === "ECONNREFUSED" && isRestarting();
      if (!mayComeBack || pauses === MOST_PAUSES) throw error;
    }
    await pause(PAUSE);
  }
}

/** The connection ended after the request was sent. */
const BROKEN = /^(UND_ERR_SOCKET|ECONNRESET|EPIPE)$/;
const CERTIFICATE = /CERT|LEAF_SIGNATURE|HOSTNAME|INVALID_CA/;

let trustsSystem = false;

/** A company may have a certificate that only its own computers trust. Answers whether that is new. */
function trustSystem(): boolean {
  if (trustsSystem) return false;
  trustsSystem = true;
  setDefaultCACertificates([...getCACertificates("default"), ...getCACertificates("system")]);
  return true;
}

/** `written` is the service's address, for a write. */
async function begun<T>(
  patience: number | undefined,
  written: string | undefined,
  run: (signal?: AbortSignal) => Promise<T>,
): Promise<T> {
  if (patience === undefined && written === undefined) return run();
  const waiting = new AbortController();
  let isOver = false;
  let timer = setTimeout(check, patience ?? READING_PATIENCE - LAST_QUESTION);
  async function check(): Promise<void> {
    const isAtWork = written !== undefined && (await answers(written, LAST_QUESTION));
    if (!isAtWork) waiting.abort(new NoAnswerError(written ? MAYBE_DONE : SILENT));
    else if (!isOver) timer = setTimeout(check, READING_PATIENCE);
  }
  try {
    return await run(waiting.signal);
  } finally {
    isOver = true;
    clearTimeout(timer);
  }
}

const LAST_QUESTION = 10_000;
const SHORT_PATIENCE = 3_000;

/** Whatever it says: only a service that hangs says nothing. */
const answers = (base: string, patience: number): Promise<boolean> =>
  begun(patience, undefined, (signal) => fetch(base, { method: "HEAD", signal })).then(
    () => true,
    (error) => !(error instanceof NoAnswerError),
  );

const LONGEST_TURN = 10;

/** What is ready comes in without a pause, so for a long reply everything else gets its turn in between. */
async function piecesOf(body: ReadableStream<Uint8Array> | null): Promise<Uint8Array[]> {
  const pieces: Uint8Array[] = [];
  let start = performance.now();
  for await (const piece of body ?? []) {
    pieces.push(piece);
    if (performance.now() - start < LONGEST_TURN) continue;
    await setImmediate();
    start = performance.now();
  }
  return pieces;
}

/** What went wrong with a request that got no reply, for the user. */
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

/** Null when the reply is empty or no JSON. */
export function jsonOf(reply: ServiceReply): unknown {
  const text = textOf(reply);
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}
