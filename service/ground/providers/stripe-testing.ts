/** A Stripe that remembers: payment pages, refunds and events, once for each idempotency key. */
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";

interface Session {
  id: string;
  url: string | null;
  status: "open" | "complete" | "expired";
  payment_status: "unpaid" | "paid";
  payment_intent: string | null;
  amount: number;
  amount_total: number;
  currency: string | null;
  metadata: Record<string, string>;
}

interface Refund {
  id: string;
  payment_intent: string;
  amount: number;
  currency: string;
  status: string;
  metadata: object;
}

export interface StripeStandIn {
  env: { STRIPE_API_URL: string };
  sessions: Session[];
  refunds: Refund[];
  /** Where it tells what has happened. */
  webhooks: string[];
  /** The customer pays on the page, and Stripe tells of it later. */
  pay(session?: Session): void;
  /** The customer's bank sends the last refund back. */
  bounceRefund(): void;
  /** What is posted under a path that holds this is carried out, and its answer is lost. */
  loseAnswersTo(path?: string): void;
}

export const WEBHOOK_SECRET = "whsec_test";

export async function stripeStandIn(
  now = () => Date.parse("2027-03-01T09:00:00Z"),
): Promise<StripeStandIn> {
  const sessions: Session[] = [];
  const refunds: Refund[] = [];
  const events: { id: string; type: string; created: number; data: object }[] = [];
  const webhooks: string[] = [];
  const answers = new Map<string, object>();
  let lost: string | undefined;
  const list = (data: object[]) => ({ object: "list", data, has_more: false, url: "/" });

  function answer(method: string, path: string, form: URLSearchParams): object {
    const [, place, id = "", verb] =
      /^\/v1\/([a-z_]+(?:\/sessions)?)\/?([^/]*)\/?(.*)$/.exec(path) ?? [];
    const session = sessions.find((one) => one.id === id);
    if (place === "account") {
      return { id: "acct_1", object: "account", email: "shop@example.test", charges_enabled: true };
    }
    if (place === "webhook_endpoints") {
      webhooks.push(form.get("url") ?? "");
      return { id: "we_1", secret: WEBHOOK_SECRET };
    }
    if (place === "events") {
      const wanted = [...form].flatMap(([name, value]) => (name.startsWith("types") ? value : []));
      const since = Number(form.get("created[gte]"));
      return list(
        events.filter(({ type, created }) => wanted.includes(type) && created >= since).reverse(),
      );
    }
    if (place === "refunds" && method === "GET") {
      return list(refunds.filter((one) => one.payment_intent === form.get("payment_intent")));
    }
    if (place === "refunds") {
      const refund = {
        id: `re_${refunds.length + 1}`,
        payment_intent: form.get("payment_intent") ?? "",
        amount: Number(form.get("amount")),
        currency: "usd",
        status: "succeeded",
        metadata: { halvery: form.get("metadata[halvery]") },
      };
      refunds.push(refund);
      tell("charge.refunded", { object: "charge", payment_intent: refund.payment_intent });
      return refund;
    }
    if (session && verb === "expire") {
      if (session.status !== "open") return { error: { type: "invalid_request_error" } };
      Object.assign(session, { status: "expired", url: null });
    }
    if (session) return session;
    const amount = Number(form.get("line_items[0][price_data][unit_amount]"));
    const metadata = [...form].flatMap(([name, value]) => {
      const [, key] = /^metadata\[(\w+)\]$/.exec(name) ?? [];
      return key ? [[key, value]] : [];
    });
    const made: Session = {
      id: `cs_test_${sessions.length + 1}`,
      url: `https://checkout.stripe.test/${sessions.length + 1}`,
      status: "open",
      payment_status: "unpaid",
      payment_intent: null,
      amount,
      amount_total: amount,
      currency: form.get("line_items[0][price_data][currency]"),
      metadata: Object.fromEntries(metadata),
    };
    sessions.push(made);
    return made;
  }

  const tell = (type: string, object: object) =>
    events.push({
      id: `evt_${events.length + 1}`,
      type,
      created: Math.floor(now() / 1000),
      data: { object },
    });

  const server = createServer(async (request, response) => {
    const { pathname, search } = new URL(request.url ?? "", "http://stripe");
    const { method = "" } = request;
    const body = await textOf(request);
    const key = request.headers["idempotency-key"] as string | undefined;
    const name = method === "POST" && key ? `${key}` : undefined;
    const reply =
      (name && answers.get(name)) || answer(method, pathname, new URLSearchParams(body || search));
    if (name) answers.set(name, reply);
    if (lost && pathname.includes(lost) && method === "POST") return void request.socket.destroy();
    response.writeHead("error" in reply ? 400 : 200, { "content-type": "application/json" });
    response.end(JSON.stringify(reply));
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return {
    env: { STRIPE_API_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}` },
    sessions,
    refunds,
    webhooks,
    pay(session = sessions.at(-1)) {
      if (session?.status !== "open") throw new Error("This page is over.");
      const payment_intent = `pi_${session.id}`;
      Object.assign(session, {
        status: "complete",
        payment_status: "paid",
        payment_intent,
        url: null,
      });
      tell("checkout.session.completed", { ...session, object: "checkout.session" });
    },
    bounceRefund() {
      const refund = Object.assign(refunds.at(-1) ?? {}, { status: "failed" });
      tell("charge.refund.updated", { ...refund, object: "refund" });
    },
    loseAnswersTo(path) {
      lost = path;
    },
  };
}

async function textOf(request: IncomingMessage): Promise<string> {
  let text = "";
  for await (const piece of request) text += piece;
  return text;
}
