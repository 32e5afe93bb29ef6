/** A small HTTP server instead of the account service, and a signed-in user. */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { onTestFinished, vi } from "vitest";
import { REMEMBERED_SECONDS_HEADER, REQUEST_ID_HEADER } from "../../domain/repeated.ts";
import { saveSessionToken, setSessionFolder } from "./session.ts";

export interface Received {
  method: string;
  path: string;
  token: string | null;
  // biome-ignore lint/suspicious/noExplicitAny: tests look inside
  body: any;
  requestId?: string;
}

/**
 * A status with a body, "drop" to close the connection, or "hang" to send no reply. To a HEAD request, older services
 * reply 401 without a header.
 */
export type Answer = [status: number, body?: unknown] | "drop" | "hang";

/** Starts the server. Returns a list that grows by each request. */
export async function fakeService(answer: (request: Received) => Answer): Promise<Received[]> {
  const received: Received[] = [];
  const server = createServer(async (request: IncomingMessage, response: ServerResponse) => {
    const body = await text(request);
    const entry = {
      method: request.method ?? "",
      path: request.url ?? "",
      token: request.headers.authorization?.replace("Bearer ", "") ?? null,
      body: body ? JSON.parse(body) : undefined,
      requestId: request.headers[REQUEST_ID_HEADER] as string | undefined,
    };
    received.push(entry);
    const reply = answer(entry);
    if (reply === "hang") return;
    if (reply === "drop") return void request.socket.destroy();
    const [status, content] = reply;
    const isPage = typeof content === "string" && content.startsWith("<");
    response.writeHead(status, {
      "content-type": isPage ? "text/html" : "application/json",
      ...(entry.method === "HEAD" && status === 200 && { [REMEMBERED_SECONDS_HEADER]: "60" }),
    });
    response.end(typeof content === "string" ? content : JSON.stringify(content));
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  vi.stubEnv("HV_WORKER_API_URL", `http://127.0.0.1:${(server.address() as AddressInfo).port}/`);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    server.closeAllConnections();
    server.close();
  });
  return received;
}

/** Returns the token. */
export function signInAs(userId: string): string {
  const token = `h.${Buffer.from(JSON.stringify({ userId })).toString("base64url")}.s`;
  signInWithToken(token);
  return token;
}

export function signInWithToken(token: string): void {
  setSessionFolder("", { available: false, encrypt: () => new Uint8Array(), decrypt: () => "" });
  saveSessionToken(token);
}
