/** The page's `api` with the real handlers and the real service, but without a window. */
import type { AddressInfo } from "node:net";
import { serve as listen } from "@hono/node-server";
import { onTestFinished, vi } from "vitest";
import { createBridge } from "../../bridge/client.ts";
import { type Bridge, contract } from "../../bridge/contract/index.ts";
import { type Client, type TestService, testService } from "../../service/testing.ts";
import { signInWithToken } from "../account/testing.ts";
import { connectPage, createEndpoint, type Endpoint, serveForwarded } from "./endpoint.ts";

export interface TestDesktop {
  api: Bridge;
  client: Client;
  service: TestService;
}

export async function testDesktop(
  ...registrations: ((endpoint: Endpoint) => void)[]
): Promise<TestDesktop> {
  const service = testService({ env: process.env });
  const server = listen({
    fetch: (request) => service.service.fetch(request),
    hostname: "127.0.0.1",
    port: 0,
  });
  await new Promise<void>((listening) => server.once("listening", listening));
  vi.stubEnv("HV_WORKER_API_URL", `http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    server.close();
  });

  const client = await service.signUp();
  signInWithToken(client.token);

  const endpoint = createEndpoint();
  serveForwarded(endpoint, contract);
  for (const register of registrations) register(endpoint);
  return { api: connect(endpoint), client, service };
}

/** The service does the work, but its reply is lost. */
export function loseReplies({ service }: TestService, isLost: (request: Request) => unknown): void {
  const { fetch } = service;
  service.fetch = async (request) => {
    const reply = await fetch(request);
    if (!isLost(request)) return reply;
    const broken = new ReadableStream({ start: (body) => body.error(new Error("It broke.")) });
    return new Response(broken, { status: reply.status });
  };
}

/** Uses the same frames as the socket. */
function connect(endpoint: Endpoint): Bridge {
  let deliver: (frame: Uint8Array) => void = () => {};
  const connection = connectPage(endpoint, (frame) => deliver(frame));
  return createBridge({
    send: (frame) => void connection.receive(frame),
    onFrame(listener) {
      deliver = listener;
    },
    onClose() {},
  });
}
