/** Notices when the account service doesn't answer. */
import { MAYBE_SAVED } from "../../domain/errors.ts";
import { streamingFetch } from "./streaming-fetch.ts";

export const READ_TIMEOUT_MS = 30_000;

/** Don't try again after this error, because the user would only wait longer. */
export class NoAnswerError extends Error {}

export const SILENT = "The account service doesn't answer.";

/**
 * Aborts a read if no reply begins within `timeoutMs`. For a write, pass the address of the service instead: the write
 * is aborted only if the service doesn't answer other requests either. If it does, the write counts as late, and
 * `otherReply` resolves with that reply.
 */
export async function abortIfSilent<T>(
  timeoutMs: number | undefined,
  writeAddress: string | undefined,
  run: (signal: AbortSignal, otherReply: Promise<Response>) => Promise<T>,
): Promise<T> {
  const silence = new AbortController();
  const late = Promise.withResolvers<Response>();
  let isOver = false;
  let timer = setTimeout(check, timeoutMs ?? READ_TIMEOUT_MS - CHECK_TIMEOUT_MS);
  async function check(): Promise<void> {
    const { isThere, answer }: Presence =
      writeAddress === undefined
        ? { isThere: false }
        : await checkService(writeAddress, CHECK_TIMEOUT_MS);
    if (!isThere) silence.abort(new NoAnswerError(writeAddress ? MAYBE_SAVED : SILENT));
    else if (!isOver) {
      timer = setTimeout(check, READ_TIMEOUT_MS);
      if (answer) late.resolve(answer);
    }
  }
  try {
    return await run(silence.signal, late.promise);
  } finally {
    isOver = true;
    clearTimeout(timer);
  }
}

const CHECK_TIMEOUT_MS = 10_000;
/** While somebody waits for a page. */
export const SHORT_CHECK_TIMEOUT_MS = 3_000;

interface Presence {
  /** True unless the time has passed without any reply or error. */
  isThere: boolean;
  /** Missing after an error, such as while the computer is between two networks. */
  answer?: Response;
}

export const checkService = (base: string, timeoutMs: number): Promise<Presence> =>
  abortIfSilent(timeoutMs, undefined, (signal) =>
    streamingFetch(base, { method: "HEAD", signal }),
  ).then(
    (answer) => ({ isThere: true, answer }),
    (error) => ({ isThere: !(error instanceof NoAnswerError) }),
  );
