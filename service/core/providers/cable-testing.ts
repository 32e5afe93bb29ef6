/** Simulates the connection to a provider, for tests without a network. */
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { onTestFinished } from "vitest";

/** Forwards to a port on this computer. It can be disconnected and connected again. */
export async function cable(to: number) {
  const open = new Set<Socket>();
  const server = createServer((socket) => {
    const far = connect(to, "127.0.0.1");
    for (const [one, other] of [
      [socket, far],
      [far, socket],
    ] as const) {
      open.add(one);
      one.on("error", () => {});
      one.on("close", () => {
        open.delete(one);
        other.destroy();
      });
      one.pipe(other);
    }
  });
  const plug = (port: number) =>
    new Promise<void>((listening) => server.listen(port, "127.0.0.1", listening));
  await plug(0);
  const { port } = server.address() as AddressInfo;
  const pull = () => {
    server.close();
    for (const socket of open) socket.destroy();
  };
  onTestFinished(pull);
  return { port, pull, plug: () => plug(port) };
}
