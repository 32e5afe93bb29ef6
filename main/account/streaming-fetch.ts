/**
 * Sends the body in pieces, and waits for the reply without a limit. Node's `fetch` gives up after five minutes, and
 * restoring a large backup takes longer. Uses a new connection, while `fetch` may use one that is dead since the computer
 * has changed its network.
 */
import { once } from "node:events";
import { type IncomingMessage, request } from "node:http";
import { request as requestSecurely } from "node:https";
import { Readable } from "node:stream";

interface PiecesInit {
  method?: string;
  headers?: Record<string, string>;
  signal?: AbortSignal;
  body?: string | AsyncIterable<Uint8Array>;
}

export async function streamingFetch(address: string, init: PiecesInit): Promise<Response> {
  const { body = "", ...options } = init;
  const send = address.startsWith("https:") ? requestSecurely : request;
  const sent = send(address, { ...options, agent: false });
  // Without the length, Node would send a DELETE with an incomplete header.
  if (typeof body === "string" && body) sent.setHeader("content-length", Buffer.byteLength(body));
  const response = once(sent, "response") as Promise<[IncomingMessage]>;
  // An error before the reply already rejects `response`. Without this listener, Node would also throw it.
  sent.on("error", () => {});
  const pieces = Readable.from(typeof body === "string" ? [Buffer.from(body)] : body).on(
    "error",
    (error) => sent.destroy(error),
  );
  sent.once("close", () => pieces.destroy());
  pieces.pipe(sent);
  try {
    const [reply] = await response;
    // The service may refuse the request early. Then stop sending.
    reply.once("end", () => sent.destroy());
    const headers = Object.entries(reply.headers).flatMap(([name, value]) =>
      typeof value === "string" ? [[name, value] as [string, string]] : [],
    );
    return new Response(Readable.toWeb(reply) as ReadableStream<Uint8Array<ArrayBuffer>>, {
      status: reply.statusCode,
      headers,
    });
  } catch (cause) {
    init.signal?.throwIfAborted();
    throw new TypeError("fetch failed", { cause });
  }
}
