/**
 * Serves the page and its sockets. Every program on this computer can reach the port, so a browser needs the secret of
 * this launch.
 */
import { randomBytes, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingHttpHeaders } from "node:http";
import { getRequestListener } from "@hono/node-server";
import { type WebSocket, WebSocketServer } from "ws";
import type { LaunchCookie, PagePort } from "./page-port.ts";
import type { PageSource } from "./page-source.ts";

export interface PageServerOptions {
  pagePort: PagePort;
  source: PageSource;
  contentSecurityPolicy: string;
  sockets: Record<string, (socket: WebSocket) => void>;
  /** Answers requests for anything but the page's files. */
  handle(request: Request): Promise<Response | null>;
}

export interface PageServer {
  /** Returns a link that works once, for one browser. */
  newLink(): string;
  close(): Promise<void>;
}

export function servePage(options: PageServerOptions): PageServer {
  const { pagePort } = options;
  const { cookie } = pagePort;
  const [listener, ...others] = pagePort.listeners;
  const links = new Set<string>();

  const server = createServer(
    getRequestListener(async (request) => secure(await respond(request)), {
      overrideGlobalObjects: false,
    }),
  );
  server.listen(listener);
  for (const other of others) other.on("connection", (socket) => server.emit("connection", socket));

  /** The handover of the browser that has used its cookie. */
  let usedHandover: PagePort["handover"];

  async function respond(request: Request): Promise<Response> {
    const headers = Object.fromEntries(request.headers);
    const url = new URL(request.url);
    if (!isOurHost(headers.host, pagePort)) return refused();
    if (links.delete(url.pathname)) return replyWithCookie(cookie);
    if (!hasCookie(headers.cookie, cookie)) {
      // Our own window may request the page before its browser has the cookie, so it is told to reload.
      await pagePort.handover;
      return pagePort.handover !== usedHandover ? reloadPage("0") : refused();
    }
    usedHandover = pagePort.handover;
    if (request.method !== "GET" && headers.origin !== `http://${headers.host}`) return refused();
    const own = await options.handle(request);
    return own ?? (await options.source(url)) ?? new Response("Not found", { status: 404 });
  }

  function secure(response: Response): Response {
    response.headers.set("content-security-policy", options.contentSecurityPolicy);
    response.headers.set("cross-origin-resource-policy", "same-origin");
    response.headers.set("referrer-policy", "no-referrer");
    response.headers.set("x-content-type-options", "nosniff");
    return response;
  }

  const upgrades = new WebSocketServer({ noServer: true });
  server.on("upgrade", (request, stream, head) => {
    const { headers } = request;
    // Without this listener, an interrupted connection would end the program.
    stream.on("error", () => stream.destroy());
    const connect = options.sockets[request.url?.split("?")[0] ?? ""];
    const mayConnect =
      isOurHost(headers.host, pagePort) &&
      headers.origin === `http://${headers.host}` &&
      hasCookie(headers.cookie, cookie);
    if (connect && mayConnect) {
      upgrades.handleUpgrade(request, stream, head, (socket) => {
        socket.on("error", () => socket.terminate());
        connect(socket);
      });
    } else stream.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
  });

  return {
    newLink() {
      const path = `/open/${randomBytes(24).toString("base64url")}`;
      links.add(path);
      return `http://${pagePort.host}${path}`;
    },
    close: () =>
      new Promise((resolve) => {
        for (const client of upgrades.clients) client.terminate();
        for (const other of others) other.close();
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

/** Our own window uses `localhost`, ordinary browsers use the name in the link. Requests to other names are attacks. */
function isOurHost(host: string | undefined, pagePort: PagePort): boolean {
  return host === "localhost" || host === pagePort.host;
}

function hasCookie(cookies: IncomingHttpHeaders["cookie"], { name, value }: LaunchCookie): boolean {
  const wanted = Buffer.from(`${name}=${value}`);
  const given = (cookies ?? "").split("; ").map((cookie) => Buffer.from(cookie));
  return given.some((text) => text.length === wanted.length && timingSafeEqual(text, wanted));
}

function replyWithCookie({ name, value }: LaunchCookie): Response {
  const response = reloadPage("0;url=/");
  response.headers.set("set-cookie", `${name}=${value}; Path=/; HttpOnly; SameSite=Strict`);
  return response;
}

/** Lets the page reload itself, because after a redirect the browser wouldn't send a new cookie. */
function reloadPage(when: "0" | "0;url=/"): Response {
  return new Response(`<meta http-equiv="refresh" content="${when}">`, {
    headers: { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" },
  });
}

function refused(): Response {
  return new Response("This page opens with a fresh link. Start Halvery again to get one.", {
    status: 403,
  });
}
