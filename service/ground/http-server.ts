/** Puts the service behind a port. Where none is set it takes the one it had before, so that its links stay good. */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import type { Server } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { join } from "node:path";
import { createAdaptorServer, type HttpBindings } from "@hono/node-server";
import { REQUEST_TIMEOUT_MS } from "./http/arriving.ts";
import { callerAddress } from "./http/caller.ts";

export interface ListenOptions {
  dataDir: string;
  host: string;
  /** 0 for any. */
  port: number;
}

export interface HttpServer {
  port: number;
  /** Takes no more requests; resolves when those under way are answered. */
  close(): Promise<void>;
}

const KEEP_ALIVE_MS = 120_000;
const UNREAD_TIMEOUT_MS = 120_000;
const PORT_FILE = "port";

/** At which it listens, or did when it last ran; 0 where it never has. */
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
  // Desktops ask every few seconds; a new connection each time costs more than the answer.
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

/** An answer that is asked for and never fetched would lie in memory for good. Long work may go on in silence. */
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
