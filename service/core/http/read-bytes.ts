/** Reads the bytes of requests, with limits for size and time, so that one upload can't block others. */

import type { Context } from "hono";
import { HOUR_MS } from "../../../domain/durations.ts";
import { refuse } from "../refusal.ts";
import { callerOf } from "./caller.ts";

export const MEGABYTE = 1024 * 1024;
export const DEFAULT_MAX_BYTES = 2 * MEGABYTE;
/** Enough for several of the largest uploads. */
const MAX_BYTES_PER_ACCOUNT = 300 * MEGABYTE;
const MAX_BYTES_PER_STRANGER = 30 * MEGABYTE;
const STRANGER_TIMEOUT_MS = 120_000;
/** Long enough for a backup of gigabytes over a slow connection. */
export const REQUEST_TIMEOUT_MS = HOUR_MS;
/** Bytes of unfinished requests in memory, by account or caller. */
const bytesByCaller = new Map<string, number>();
/** Above this sum, only requests of the default size are read. */
const MAX_BYTES_OF_ALL = 5 * MAX_BYTES_PER_ACCOUNT;
let totalBytes = 0;

/**
 * Reads a request's body. Unfinished uploads count against the limits, because they could otherwise fill the memory.
 */
export async function readRequestBytes(c: Context, limit: number): Promise<Buffer> {
  const user = c.get("session")?.userId;
  const caller = user ?? callerOf(c);
  const maxBytes = user ? MAX_BYTES_PER_ACCOUNT : MAX_BYTES_PER_STRANGER;
  let size = 0;
  const count = (more: number) => {
    size += more;
    totalBytes += more;
    const total = (bytesByCaller.get(caller) ?? 0) + more;
    if (total > 0) bytesByCaller.set(caller, total);
    else bytesByCaller.delete(caller);
    return total;
  };
  try {
    const onMore = (more: number) => {
      const isFull =
        count(more) > maxBytes || (size > DEFAULT_MAX_BYTES && totalBytes > MAX_BYTES_OF_ALL);
      if (isFull) throw refuse("RATE_LIMITED", "Too much is being uploaded. Try again later.");
    };
    const timeoutMs = user ? REQUEST_TIMEOUT_MS : STRANGER_TIMEOUT_MS;
    const bytes = await readBytes(c.req.raw, limit, { onMore, timeoutMs });
    // During the upload, an import may have started, or the user may have been signed out.
    await c.get("untilFree")?.();
    c.get("assertSignedIn")?.();
    return bytes;
  } finally {
    count(-size);
  }
}

interface ReadOptions {
  onMore(size: number): void;
  timeoutMs: number;
}

async function readBytes(
  request: Request,
  limit: number,
  { onMore, timeoutMs }: ReadOptions,
): Promise<Buffer> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  let isLate = false;
  const body = request.body?.getReader();
  const timer = setTimeout(() => {
    isLate = true;
    void body?.cancel();
  }, timeoutMs);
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
