/** A small HTTP server in the place of the account service, and a signed-in user. */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { onTestFinished, vi } from "vitest";
import { REQUEST_ID_HEADER } from "../../domain/repeated.ts";
import { openSession, saveSessionToken } from "./session.ts";

export interface Received {
  method: string;
  path: string;
  token: string | null;
  // biome-ignore lint/suspicious/noExplicitAny: tests look inside
  body: any;
  requestId?: string;
}

/** What to answer: a status with a body, "drop" to cut the connection, "hang" to say nothing. */
export type Answer = [status: number, body?: unknown] | "drop" | "hang";

/** Answers the requests received so far. */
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
    response.writeHead(status, { "content-type": isPage ? "text/html" : "application/json" });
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

/** Signs a user in, on this computer only. Answers the token. */
export function signedInAs(userId: string): string {
  const token = `h.${Buffer.from(JSON.stringify({ userId })).toString("base64url")}.s`;
  signedInWith(token);
  return token;
}

/** The session of a computer that keeps nothing. */
export function signedInWith(token: string): void {
  openSession("", { available: false, encrypt: () => new Uint8Array(), decrypt: () => "" });
  saveSessionToken(token);
}
