/** Requests for a library that knows them only as Node's own server has them. */
import type { IncomingMessage, ServerResponse } from "node:http";
import type { Context } from "hono";
import { readArriving } from "../../../ground/http/arriving.ts";
import type { Service } from "../../../ground/service.ts";

/** What introduces itself is kept for a day. */
const LARGEST = 16 * 1_024;

const load = () => import("fetch-to-node");

/** With all that it holds. */
export async function wholeRequest(c: Context): Promise<Request> {
  const { url, method, headers } = c.req.raw;
  const bytes = new Uint8Array(await readArriving(c, LARGEST));
  return new Request(url, { method, headers, body: bytes.length > 0 ? bytes : undefined });
}

/** Under the service's public address, whatever the caller says of it. */
export async function asNode({ publicUrl }: Service, request: Request) {
  const { toReqRes } = await load();
  const { host, protocol } = new URL(publicUrl);
  const headers = new Headers(request.headers);
  headers.set("host", host);
  const { method } = request;
  const bytes = new Uint8Array(await request.arrayBuffer());
  const body = bytes.length > 0 ? bytes : undefined;
  // By its length such a library knows that there is one.
  if (body) headers.set("content-length", String(body.length));
  const { pathname, search } = new URL(request.url);
  const node = toReqRes(new Request(publicUrl + pathname + search, { method, headers, body }));
  // By it the library knows whether its addresses begin with https.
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
