import { once } from "node:events";
import { createServer, get, type IncomingMessage } from "node:http";
import { type AddressInfo, createConnection, type Socket } from "node:net";
import { text } from "node:stream/consumers";
import { setTimeout } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { WebSocket } from "ws";
import { openPagePort, type PagePort } from "./page-port.ts";
import { type PageServer, type PageServerOptions, servePage } from "./page-server.ts";

async function serve(options: Partial<PageServerOptions> = {}): Promise<PageServer & PagePort> {
  const pagePort = options.pagePort ?? (await openPagePort("own"));
  const server = servePage({
    pagePort,
    source: async () => new Response("a file"),
    contentSecurityPolicy: "default-src 'self'",
    sockets: { "/bridge": (socket) => socket.send("welcome") },
    handle: async () => null,
    ...options,
  });
  onTestFinished(() => server.close());
  return { ...server, ...pagePort };
}

/** Connects by IP address, because not every system can look up such names, as browsers do. */
async function visit({ port, host }: PagePort, link: string, headers = {}, at = "127.0.0.1") {
  const { pathname: path } = new URL(link, `http://${host}`);
  const asked = get({ host: at, port, path, headers: { ...headers, host } });
  const [reply] = (await once(asked, "response")) as [IncomingMessage];
  return { status: reply.statusCode, headers: reply.headers, text: await text(reply) };
}

/** Node's client can send any Host and Origin header. */
function connect(server: PagePort, headers: Record<string, string>): Promise<string> {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/bridge`, { headers });
  return new Promise((resolve) => {
    socket.on("message", (text) => {
      resolve(String(text));
      socket.close();
    });
    socket.on("error", ({ message }) => resolve(message));
  });
}

test("only a page of this launch gets the socket", async () => {
  const server = await serve();
  const { host } = server;
  const cookie = `other=1; ${server.cookie.name}=${server.cookie.value}`;
  const own = { host, origin: `http://${host}`, cookie };
  const refused = "Unexpected server response: 403";
  expect(await connect(server, own)).toBe("welcome");
  expect(await connect(server, { ...own, host: "localhost", origin: "http://localhost" })).toBe(
    "welcome",
  );
  // Pages from other ports count as the same site, so the browser sends them the cookie.
  expect(await connect(server, { ...own, origin: "http://localhost:3000" })).toBe(refused);
  expect(await connect(server, { ...own, origin: "https://evil.example" })).toBe(refused);
  expect(await connect(server, { ...own, cookie: `${server.cookie.name}=guess` })).toBe(refused);
  // Another program at a different port of this host could receive the cookie.
  const shared = `127.0.0.1:${server.port}`;
  expect(await connect(server, { host: shared, origin: `http://${shared}`, cookie })).toBe(refused);
  // An attacker's name that leads to this computer.
  const rebound = {
    host: `evil.example:${server.port}`,
    origin: `http://evil.example:${server.port}`,
  };
  expect(await connect(server, { ...rebound, cookie })).toBe(refused);
});

/** The test fails if an error isn't caught. */
test("strange paths, invalid frames and interrupted connections do no harm", async () => {
  const server = await serve();
  const { host } = server;
  const own = `Cookie: ${server.cookie.name}=${server.cookie.value}\r\nOrigin: http://${host}\r\n`;
  const upgrade = (path: string, more = "") => {
    const socket = createConnection(server.port, "127.0.0.1").on("error", () => {});
    socket.write(
      `GET ${path} HTTP/1.1\r\nHost: ${host}\r\n${more}Connection: Upgrade\r\nUpgrade: websocket\r\nSec-WebSocket-Version: 13\r\nSec-WebSocket-Key: ${btoa("sixteen letters!")}\r\n\r\n`,
    );
    return socket;
  };
  for (const path of ["//", "http://[", "/bridge"]) {
    expect(String((await once(upgrade(path), "data"))[0])).toContain("403");
    upgrade(path).once("connect", function (this: Socket) {
      this.resetAndDestroy();
    });
  }
  const page = upgrade("/bridge", own);
  expect(String((await once(page, "data"))[0])).toContain("101");
  page.write(Buffer.alloc(100, 0xff));
  await once(page, "close");
  expect((await visit(server, server.newLink())).status).toBe(200);
});

test("files need the secret, and a link provides it once", async () => {
  const server = await serve();
  const home = `http://${server.host}/`;
  expect((await visit(server, home)).status).toBe(403);

  const link = server.newLink();
  const entry = await visit(server, link);
  const cookie = entry.headers["set-cookie"]?.[0] ?? "";
  expect(cookie).toContain("HttpOnly; SameSite=Strict");
  expect((await visit(server, link)).status).toBe(403);

  const file = await visit(server, home, { cookie: cookie.split(";")[0] ?? "" });
  expect(file.text).toBe("a file");
  expect(file.headers["content-security-policy"]).toBe("default-src 'self'");
});

test("no other program can listen at the address that browsers try first", async () => {
  const server = await serve();
  const { status } = await visit(server, server.newLink(), {}, "::1");
  expect(status).toBe(200);
  const other = createServer().listen(0, "::1");
  await once(other, "listening");
  onTestFinished(() => void other.close());
  const { port } = other.address() as AddressInfo;
  expect((await serve({ pagePort: await openPagePort("own", port) })).port).not.toBe(port);
});

test("a window without its secret reloads until it has the secret", async () => {
  const { promise: handover, resolve } = Promise.withResolvers<void>();
  const pagePort = Object.assign(await openPagePort("own"), { handover });
  const { cookie } = await serve({ pagePort });
  const ask = (headers = {}) => visit(pagePort, "/", headers);
  const early = ask();
  expect(await Promise.race([early.then(() => "answered"), setTimeout(50, "waits")])).toBe("waits");
  resolve();
  expect((await early).text).toContain('http-equiv="refresh"');
  expect((await ask({ cookie: `${cookie.name}=${cookie.value}` })).status).toBe(200);
  expect((await ask()).status).toBe(403);
});

test("if the port is taken, another one is used", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  await new Promise((resolve) => other.once("listening", resolve));
  onTestFinished(() => void other.close());
  const { port } = other.address() as AddressInfo;
  const server = await serve({ pagePort: await openPagePort("own", port) });
  expect(server.port).not.toBe(port);
});
