/**
 * The port of the page's server, and the secret that a browser needs. Both exist before the server, so that the browser
 * can start while the server's libraries load.
 */
import { randomBytes } from "node:crypto";
import { type AddressInfo, createServer, type Server } from "node:net";

export interface PagePort {
  readonly port: number;
  /** The host name in the link for an ordinary browser. */
  readonly host: string;
  readonly cookie: LaunchCookie;
  /** The page's server replaces these listeners. */
  readonly listeners: [Server, ...Server[]];
  /** Resolves when our own browser has the cookie. Missing if no window of our own will open. */
  handover?: Promise<void>;
}

export interface LaunchCookie {
  name: string;
  value: string;
}

/**
 * Uses another port if the wanted one is taken. The host name is random, because browsers send a cookie to all ports of
 * the same host, and other programs may listen at 127.0.0.1.
 */
export async function openPagePort(name: string, wanted = 0): Promise<PagePort> {
  const listeners = await listenBoth(wanted);
  const { port } = listeners[0].address() as AddressInfo;
  const secret = randomBytes(32).toString("base64url");
  const cookie = { name: `halvery-${port}`, value: secret };
  return { port, host: `${name}.localhost:${port}`, listeners, cookie };
}

/** Browsers look up such a name at ::1 first, where another program could listen at the same port. */
async function listenBoth(wanted: number): Promise<PagePort["listeners"]> {
  for (let port = wanted; ; port = 0) {
    const first = await listen(port, "127.0.0.1");
    if (!first) continue;
    const { port: taken } = first.address() as AddressInfo;
    const second = await listen(taken, "::1").catch((error: NodeJS.ErrnoException) => {
      // This computer has no such address.
      if (["EADDRNOTAVAIL", "EAFNOSUPPORT"].includes(error.code ?? "")) return undefined;
      throw error;
    });
    if (second === undefined) return [first];
    if (second) return [first, second];
    first.close();
  }
}

/** Returns null if the port is taken. */
function listen(port: number, address: string): Promise<Server | null> {
  const server = createServer();
  return new Promise((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) => {
      if (error.code === "EADDRINUSE") resolve(null);
      else reject(error);
    });
    server.listen(port, address, () => resolve(server));
  });
}
