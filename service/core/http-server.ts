/** Serves the service over HTTP. If no port is set, it uses its former port, so that links to it keep working. */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import type { Server } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { join } from "node:path";
import { createAdaptorServer, type HttpBindings } from "@hono/node-server";
import { callerAddress } from "./http/caller.ts";
import { REQUEST_TIMEOUT_MS } from "./http/read-bytes.ts";

export interface ListenOptions {
  dataDir: string;
  host: string;
  /** 0 for any free port. */
  port: number;
}

export interface HttpServer {
  port: number;
  /** Stops taking requests. Resolves when the running ones are answered. */
  close(): Promise<void>;
}

const KEEP_ALIVE_MS = 120_000;
const UNREAD_TIMEOUT_MS = 120_000;
const PORT_FILE = "port";

/** Returns the port of the last start, or 0 if there was none. */
export function portOf(dataDir: string): number {
  const file = join(dataDir, PORT_FILE);
  return (existsSync(file) && Number(readFileSync(file, "utf8"))) || 0;
}

export async function startHttpServer(
  answer: (request: Request, caller: string) => Promise<Response>,
  { dataDir, host, port }: ListenOptions,
  longestUnread = UNREAD_TIMEOUT_MS,
): Promise<HttpServer> {
  const server = createAdaptorServer({
    fetch(request, env) {
      const { remoteAddress } = (env as HttpBindings).incoming.socket;
      const caller = callerAddress(remoteAddress, request.headers.get("x-forwarded-for"));
      return answer(request, caller);
    },
  }) as Server;
  // Desktops send a request every few seconds, and a new connection each time costs more than the reply.
  server.keepAliveTimeout = KEEP_ALIVE_MS;
  server.requestTimeout = REQUEST_TIMEOUT_MS;
  closeUnreadConnections(server, longestUnread);
  const former = portOf(dataDir);
  try {
    await bind(server, port || former, host);
  } catch (error) {
    const isTaken = (error as NodeJS.ErrnoException).code === "EADDRINUSE";
    if (port && isTaken) {
      throw new Error(`Port ${port} is taken. Set HALVERY_SERVICE_PORT to another one.`);
    }
    if (port || !former) throw error;
    await bind(server, 0, host);
  }
  const { port: taken } = server.address() as AddressInfo;
  writeFileSync(join(dataDir, PORT_FILE), String(taken));
  return {
    port: taken,
    close: () => new Promise((resolve) => server.close(() => resolve())),
  };
}

/**
 * Closes connections whose client doesn't read its reply, because the reply would stay in memory for ever.
 * Connections that wait for a slow reply stay open.
 */
function closeUnreadConnections(server: Server, after: number): void {
  const atWork = new WeakSet<Socket>();
  server.on("request", ({ socket }, response) => {
    atWork.add(socket);
    response.on("close", () => atWork.delete(socket));
  });
  server.setTimeout(after, (socket) => {
    if (!atWork.has(socket) || socket.writableLength > 0) socket.destroy();
  });
}

function bind(server: Server, port: number, host: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, host, () => {
      server.off("error", reject);
      resolve();
    });
  });
}
