/** The bytes of requests, bounded in size and time, so that uploads keep nobody else from theirs. */

import type { Context } from "hono";
import { HOUR_MS } from "../../../domain/durations.ts";
import { refuse } from "../refusal.ts";
import { callerOf } from "./caller.ts";

export const MEGABYTE = 1024 * 1024;
export const DEFAULT_MAX_BYTES = 2 * MEGABYTE;
/** Of one account: several of the largest uploads. */
const MAX_BYTES_PER_ACCOUNT = 300 * MEGABYTE;
/** Of one caller who isn't signed in, who may also take only so long. */
const MAX_BYTES_PER_STRANGER = 30 * MEGABYTE;
const STRANGER_TIMEOUT_MS = 120_000;
/** A backup of gigabytes comes in over a home's line. */
export const REQUEST_TIMEOUT_MS = HOUR_MS;
/** How much of unfinished requests is kept, by whose they are. */
const bytesByCaller = new Map<string, number>();
/** Beyond it, only requests of the usual size are read. */
const MAX_BYTES_OF_ALL = 5 * MAX_BYTES_PER_ACCOUNT;
let totalBytes = 0;

/** Uploads that are begun and never ended would else fill the memory of everybody. */
export async function readRequestBytes(c: Context, limit: number): Promise<Buffer> {
  const user = c.get("session")?.userId;
  const whose = user ?? callerOf(c);
  const most = user ? MAX_BYTES_PER_ACCOUNT : MAX_BYTES_PER_STRANGER;
  let size = 0;
  const keep = (more: number) => {
    size += more;
    totalBytes += more;
    const theirs = (bytesByCaller.get(whose) ?? 0) + more;
    if (theirs > 0) bytesByCaller.set(whose, theirs);
    else bytesByCaller.delete(whose);
    return theirs;
  };
  try {
    const onMore = (more: number) => {
      const isFull =
        keep(more) > most || (size > DEFAULT_MAX_BYTES && totalBytes > MAX_BYTES_OF_ALL);
      if (isFull) throw refuse("RATE_LIMITED", "Too much is being uploaded. Try again later.");
    };
    const longest = user ? REQUEST_TIMEOUT_MS : STRANGER_TIMEOUT_MS;
    const bytes = await readBytes(c.req.raw, limit, { onMore, longest });
    // Meanwhile an import may have begun, and the sender may have been signed out.
    await c.get("untilFree")?.();
    c.get("assertSignedIn")?.();
    return bytes;
  } finally {
    keep(-size);
  }
}

interface Reading {
  onMore(size: number): void;
  /** Whoever isn't signed in may take only so long. */
  longest: number;
}

async function readBytes(
  request: Request,
  limit: number,
  { onMore, longest }: Reading,
): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  let isLate = false;
  const body = request.body?.getReader();
  const timer = setTimeout(() => {
    isLate = true;
    void body?.cancel();
  }, longest);
  try {
    for (;;) {
      const next = await body?.read().catch(() => {
        throw refuse("INVALID_BODY", "The request broke off.");
      });
      if (isLate) throw refuse("STOPPED", "This took too long to arrive. Try again.");
      if (!next || next.done) return Buffer.concat(chunks);
      size += next.value.length;
      onMore(next.value.length);
      if (size > limit) {
        const most = limit < 100_000 ? `${limit / 1_024} KB` : `${limit / MEGABYTE} MB`;
        throw refuse("BODY_TOO_LARGE", `The request is larger than ${most}.`);
      }
      chunks.push(next.value);
    }
  } finally {
    clearTimeout(timer);
  }
}
