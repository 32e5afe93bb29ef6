/**
 * The port where the page will be served, and the secret that lets a browser in. Both are there at once, so that the
 * browser can start while the server's libraries load.
 */
import { randomBytes } from "node:crypto";
import { type AddressInfo, createServer, type Server } from "node:net";

export interface Door {
  readonly port: number;
  /** By which an ordinary browser finds the page. */
  readonly host: string;
  readonly cookie: LaunchCookie;
  /** The page's server takes their place. */
  readonly listeners: [Server, ...Server[]];
  /** Resolves once our own browser has taken the cookie; absent where no window of ours will come. */
  handover?: Promise<void>;
}

export interface LaunchCookie {
  name: string;
  value: string;
}

/**
 * At the wanted port, or at any free one when it is taken. The name is the page's own: browsers send a cookie to every
 * port of the same host, and at 127.0.0.1 somebody else may listen at some of them.
 */
export async function openDoor(name: string, wanted = 0): Promise<Door> {
  const listeners = await listenBoth(wanted);
  const { port } = listeners[0].address() as AddressInfo;
  const secret = randomBytes(32).toString("base64url");
  const cookie = { name: `halvery-${port}`, value: secret };
  return { port, host: `${name}.localhost:${port}`, listeners, cookie };
}

/** Browsers look for such a name at ::1 first, where somebody else could listen at the same port. */
async function listenBoth(wanted: number): Promise<Door["listeners"]> {
  for (let port = wanted; ; port = 0) {
    const first = await listen(port, "127.0.0.1");
    if (!first) continue;
    const { port: taken } = first.address() as AddressInfo;
    const second = await listen(taken, "::1").catch((error: NodeJS.ErrnoException) => {
      // Nobody can listen there.
      if (["EADDRNOTAVAIL", "EAFNOSUPPORT"].includes(error.code ?? "")) return undefined;
      throw error;
    });
    if (second === undefined) return [first];
    if (second) return [first, second];
    first.close();
  }
}

/** Null where the port is taken. */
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
