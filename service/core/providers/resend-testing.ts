/** A fake Resend for tests. It accepts the emails of each idempotency key once, and repeats its first reply. */
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";
import type { ResendMail } from "./resend.ts";

interface TakenMail extends ResendMail {
  id: string;
  created_at: string;
  last_event: string;
}

export interface ResendStandIn {
  env: { RESEND_API_URL: string };
  domains: { id: string; name: string; status: string; open_tracking: boolean }[];
  mails: TakenMail[];
  requests: string[];
  webhooks: string[];
  /** Accepts the next emails, but loses the reply. */
  loseAnswer(): void;
  /** Replies like this to all emails, until it is called without arguments. */
  refuseMails(refusal?: { statusCode: number; name: string; message: string }): void;
}

export const WEBHOOK_SECRET = `whsec_${Buffer.from("a secret of Resend").toString("base64")}`;

export async function resendStandIn(now: () => number): Promise<ResendStandIn> {
  const domains = [{ id: "d1", name: "shop.example", status: "verified", open_tracking: false }];
  const mails: TakenMail[] = [];
  const requests: string[] = [];
  const webhooks: string[] = [];
  const answers = new Map<string, { body: string; reply: object }>();
  let isLosing = false;
  let refusal: { statusCode: number; name: string; message: string } | undefined;

  function take(sent: ResendMail[]): { id: string }[] {
    return sent.map((mail) => {
      const id = `m${mails.length + 1}`;
      // The sender gets the event a moment later.
      const created_at = new Date(now() - 50).toISOString();
      mails.push({ ...mail, id, created_at, last_event: "sent" });
      return { id };
    });
  }

  function mailReply(path: string, key: string, body: string): object {
    if (refusal) return refusal;
    const known = answers.get(key);
    if (known?.body === body) return known.reply;
    if (known) {
      return { statusCode: 409, name: "invalid_idempotent_request", message: "Another body." };
    }
    const given = JSON.parse(body);
    const isBad = [given].flat().some((mail: ResendMail) => mail.to[0]?.startsWith("bad@"));
    if (isBad) return { statusCode: 422, name: "validation_error", message: "Invalid `to`." };
    const reply = path === "/emails/batch" ? { data: take(given) } : take([given])[0];
    answers.set(key, { body, reply: reply as object });
    return reply as object;
  }

  function answer(method: string, url: URL, key: string, body: string): object {
    const [, place, id] = url.pathname.split("/");
    const domain = domains.find((one) => one.id === id);
    if (place === "emails" && method === "POST") return mailReply(url.pathname, key, body);
    if (place === "emails") {
      const latest = mails.toReversed();
      const after = latest.findIndex((mail) => mail.id === url.searchParams.get("after")) + 1;
      return { data: latest.slice(after, after + 100), has_more: after + 100 < latest.length };
    }
    if (domain && method === "PATCH") domain.open_tracking = true;
    if (place === "domains") return domain ?? { data: domains };
    if (method === "POST") webhooks.push(JSON.parse(body).endpoint);
    return { id: "w1", signing_secret: WEBHOOK_SECRET };
  }

  const server = createServer(async (request, response) => {
    const body = await textOf(request);
    const url = new URL(request.url ?? "", "http://resend");
    requests.push(`${request.method} ${url.pathname}`);
    const key = String(request.headers["idempotency-key"]);
    const reply = answer(request.method ?? "", url, key, body) as { statusCode?: number };
    if (isLosing && request.method === "POST" && url.pathname.startsWith("/emails")) {
      isLosing = false;
      request.socket.destroy();
      return;
    }
    response.writeHead(reply.statusCode ?? 200, { "content-type": "application/json" });
    response.end(JSON.stringify(reply));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return {
    env: { RESEND_API_URL: `http://127.0.0.1:${port}` },
    domains,
    mails,
    requests,
    webhooks,
    loseAnswer() {
      isLosing = true;
    },
    refuseMails(given) {
      refusal = given;
    },
  };
}

async function textOf(request: IncomingMessage): Promise<string> {
  const parts: Buffer[] = [];
  for await (const part of request) parts.push(part as Buffer);
  return Buffer.concat(parts).toString();
}
