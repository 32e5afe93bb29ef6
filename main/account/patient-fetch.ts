/**
 * `fetch` for what is sent in pieces and may be answered late: Node's own gives up after five minutes, and a large backup
 * takes longer to restore.
 */
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { request as requestSecurely } from "node:https";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";

interface PiecesInit {
  method?: string;
  headers: Record<string, string>;
  signal: AbortSignal;
  body: AsyncIterable<Uint8Array>;
}

export async function patientFetch(address: string, init: PiecesInit): Promise<Response> {
  const { body, ...options } = init;
  const ask = address.startsWith("https:") ? requestSecurely : request;
  const asked = ask(address, options);
  const answered = once(asked, "response") as Promise<[IncomingMessage]>;
  // What goes wrong before there is an answer shows there. Whoever refuses the pieces may answer before the last.
  asked.on("error", () => {});
  pipeline(body, asked).catch(() => {});
  try {
    const [reply] = await answered;
    const type = reply.headers["content-type"];
    return new Response(Readable.toWeb(reply) as ReadableStream<Uint8Array<ArrayBuffer>>, {
      status: reply.statusCode,
      headers: type ? { "content-type": type } : {},
    });
  } catch (cause) {
    init.signal.throwIfAborted();
    throw new TypeError("fetch failed", { cause });
  }
}
