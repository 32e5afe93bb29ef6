import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { streamingFetch } from "./streaming-fetch.ts";

const PIECE = Buffer.alloc(1024 * 1024);
const PIECES = 100;

async function send(answer: RequestListener, body: AsyncIterable<Uint8Array>): Promise<Response> {
  const server = createServer(answer);
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { signal } = new AbortController();
  return streamingFetch(address, { method: "POST", headers: {}, signal, body });
}

test("if the service refuses a request early, the rest of the body isn't sent", async () => {
  let sent = 0;
  const { promise: closed, resolve } = Promise.withResolvers<void>();
  async function* pieces() {
    try {
      for (; sent < PIECES; sent++) yield PIECE;
    } finally {
      resolve();
    }
  }
  const refuse: RequestListener = (request, response) => {
    response.writeHead(401, { "content-type": "text/plain" }).end("Sign in again.");
    request.resume();
  };
  const reply = await send(refuse, pieces());
  expect([reply.status, await reply.text()]).toEqual([401, "Sign in again."]);
  await closed;
  expect(sent).toBeLessThan(PIECES);
});

test("an error while reading the body is the cause of the failed request", async () => {
  async function* pieces() {
    yield PIECE;
    throw Object.assign(new Error("The stick was pulled out."), { code: "EIO" });
  }
  const sent = send((request) => request.resume(), pieces());
  await expect(sent).rejects.toMatchObject({ cause: { code: "EIO" } });
});
