/** Converts requests for the OAuth library, which expects those of Node's own server. */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { Context } from "hono";
import { readRequestBytes } from "../../../core/http/read-bytes.ts";
import type { Service } from "../../../core/service.ts";

/** Bytes. Anyone can register a program, and registrations are kept for a day. */
const MAX_BYTES = 16 * 1_024;

const load = () => import("fetch-to-node");

/** Reads the whole body first. */
export async function wholeRequest(c: Context): Promise<Request> {
  const { url, method, headers } = c.req.raw;
  const bytes = new Uint8Array(await readRequestBytes(c, MAX_BYTES));
  return new Request(url, { method, headers, body: bytes.length > 0 ? bytes : undefined });
}

/** Uses the service's public address, because a caller can claim any other. */
export async function asNode({ publicUrl }: Service, request: Request) {
  const { toReqRes } = await load();
  const { host, protocol } = new URL(publicUrl);
  const headers = new Headers(request.headers);
  headers.set("host", host);
  const { method } = request;
  const bytes = new Uint8Array(await request.arrayBuffer());
  const body = bytes.length > 0 ? bytes : undefined;
  // The library reads a body only if it has a length.
  if (body) headers.set("content-length", String(body.length));
  const { pathname, search } = new URL(request.url);
  const node = toReqRes(new Request(publicUrl + pathname + search, { method, headers, body }));
  // The library looks here to choose https.
  const socket = { encrypted: protocol === "https:" } as unknown as IncomingMessage["socket"];
  Object.defineProperty(node.req, "socket", { value: socket });
  return node;
}

export async function fetchAsNode(
  service: Service,
  request: Request,
  answer: (req: IncomingMessage, res: ServerResponse) => unknown,
): Promise<Response> {
  const { toFetchResponse } = await load();
  const { req, res } = await asNode(service, request);
  answer(req, res);
  return toFetchResponse(res);
}
