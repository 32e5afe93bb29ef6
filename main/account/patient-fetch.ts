/**
 * `fetch` for what is sent in pieces and may be answered late: Node's own gives up after five minutes, and a large backup
 * takes longer to restore.
 */
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { request as requestSecurely } from "node:https";
import { Readable } from "node:stream";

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
  // What goes wrong before there is an answer shows there.
  asked.on("error", () => {});
  const pieces = Readable.from(body).on("error", (error) => asked.destroy(error));
  asked.once("close", () => pieces.destroy());
  pieces.pipe(asked);
  try {
    const [reply] = await answered;
    // Whoever refuses the pieces may answer before the last, and wants no more of them.
    reply.once("end", () => asked.destroy());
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
