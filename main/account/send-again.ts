import { REMEMBERED_SECONDS_HEADER, REQUEST_ID_HEADER } from "../../domain/repeated.ts";
import { checkService, SHORT_CHECK_TIMEOUT_MS } from "./silence.ts";

type Send = (signal: AbortSignal) => Promise<Response>;

/**
 * Sends a request once more when it is late, by the second function. After a change of the network, the first one may
 * have gone out on a connection that the router has forgotten. It may also just be slow, so it goes on. The first reply
 * counts, and ends the other request.
 */
export async function sendAgainIfLate(
  signal: AbortSignal,
  whenLate: (isOver: Promise<true>) => Promise<void>,
  [send, sendAnew]: [Send, Send],
): Promise<Response> {
  const ends = [new AbortController(), new AbortController()] as const;
  const signalOf = (end: AbortController) => AbortSignal.any([signal, end.signal]);
  const first = send(signalOf(ends[0]));
  const isOver = first.then(
    () => true as const,
    () => true as const,
  );
  if (await Promise.race([isOver, whenLate(isOver)])) return first;
  const second = sendAnew(signalOf(ends[1]));
  try {
    const { reply, other } = await Promise.any([
      first.then((reply) => ({ reply, other: ends[1] })),
      second.then((reply) => ({ reply, other: ends[0] })),
    ]);
    other.abort();
    return reply;
  } catch (error) {
    throw (error as AggregateError).errors[0];
  }
}

/**
 * Resolves when a late write may be sent again. `otherReply` is the reply to a later request. If only the id keeps the
 * service from doing the work twice, this never resolves once the service may have forgotten the id.
 */
export async function whenRepeatable(
  headers: object,
  otherReply: Promise<Response>,
): Promise<void> {
  // Unlike other clocks, this one goes on while the computer sleeps.
  const sentAt = Date.now();
  const answer = await otherReply;
  const rememberedMs = 1_000 * Number(answer.headers.get(REMEMBERED_SECONDS_HEADER));
  const isForgotten = Date.now() - sentAt >= rememberedMs;
  if (REQUEST_ID_HEADER in headers && isForgotten) await new Promise(() => {});
}

/** A read that takes longer may wait on a dead connection. */
const LATE_READ_MS = 8_000;

/**
 * Resolves when a read without a reply may be sent again. Never resolves if the service is slow for everybody, because a
 * second request would only add to its work.
 */
export async function whenReadIsLate(base: string, isOver: Promise<true>): Promise<void> {
  const late = Promise.withResolvers<false>();
  // `unref` lets scripts end without waiting for the timer.
  const timer = setTimeout(late.resolve, LATE_READ_MS, false).unref();
  const isAnswered = await Promise.race([isOver, late.promise]);
  clearTimeout(timer);
  if (isAnswered) return;
  const { answer } = await checkService(base, SHORT_CHECK_TIMEOUT_MS);
  if (!answer) await new Promise(() => {});
}
