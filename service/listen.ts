/** Puts the service behind a port. Where none is set it takes the one it had before, so that its links stay good. */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { createAdaptorServer } from "@hono/node-server";

export interface Place {
  dataDir: string;
  host: string;
  /** 0 for any. */
  port: number;
}

export interface Listening {
  port: number;
  /** Takes no more requests; resolves when those under way are answered. */
  close(): Promise<void>;
}

export async function listen(
  fetch: (request: Request) => Promise<Response>,
  { dataDir, host, port }: Place,
): Promise<Listening> {
  const server = createAdaptorServer({ fetch }) as Server;
  const remembered = join(dataDir, "port");
  const former = (existsSync(remembered) && Number(readFileSync(remembered, "utf8"))) || 0;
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
  writeFileSync(remembered, String(taken));
  return {
    port: taken,
    close: () => new Promise((resolve) => server.close(() => resolve())),
  };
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
