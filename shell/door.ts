/**
 * The port where the page will be served, and the secret that lets a browser in. Both are there at once, so that the
 * browser can start while the server's libraries load.
 */
import { randomBytes } from "node:crypto";
import { type AddressInfo, createServer, type Server } from "node:net";

export interface Door {
  readonly port: number;
  readonly cookie: LaunchCookie;
  /** The page's server takes its place. */
  readonly listener: Server;
  /** Resolves once our own browser has taken the cookie; absent where no window of ours will come. */
  handover?: Promise<void>;
}

export interface LaunchCookie {
  name: string;
  value: string;
}

/** At the wanted port, or at any free one when it is taken. */
export async function openDoor(wanted = 0): Promise<Door> {
  const listener = createServer();
  const port = await listen(listener, wanted);
  const secret = randomBytes(32).toString("base64url");
  // Browsers send a cookie to every port of a computer, so each port needs a name of its own.
  return { port, listener, cookie: { name: `halvery-${port}`, value: secret } };
}

function listen(server: Server, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", (error: NodeJS.ErrnoException) => {
      if (port !== 0 && error.code === "EADDRINUSE") resolve(listen(server, 0));
      else reject(error);
    });
    server.listen(port, "127.0.0.1", () => resolve((server.address() as AddressInfo).port));
  });
}
