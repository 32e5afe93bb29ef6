/** A fake Stripe for tests, with payment pages, refunds and events. It creates only one for each idempotency key. */
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";

interface Session {
  id: string;
  /** The key that opened the page. Other keys can't see it. */
  key: string;
  url: string | null;
  status: "open" | "complete" | "expired";
  payment_status: "unpaid" | "paid";
  payment_intent: string | null;
  amount: number;
  amount_total: number;
  currency: string | null;
  metadata: Record<string, string>;
  success_url: string | null;
}

interface Refund {
  id: string;
  payment_intent: string;
  amount: number;
  currency: string;
  status: string;
  metadata: object;
  created: number;
}

export interface StripeStandIn {
  env: { STRIPE_API_URL: string };
  sessions: Session[];
  refunds: Refund[];
  webhooks: string[];
  pay(session?: Session): void;
  /** Refunds a part of the last payment at Stripe itself. */
  refund(amount: number): void;
  /** The customer's bank returns the last refund. */
  bounceRefund(): void;
  /** The customer's bank disputes the last payment. Then Stripe refunds nothing of it any more. */
  dispute(): void;
  /** POST requests to paths that contain this text are carried out, but their reply is lost. */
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
  let isDisputed = false;
  const list = (data: object[]) => ({ object: "list", data, has_more: false, url: "/" });

  function answer(method: string, path: string, form: URLSearchParams, key: string): object {
    const [, place, id = "", verb] =
      /^\/v1\/([a-z_]+(?:\/sessions)?)\/?([^/]*)\/?(.*)$/.exec(path) ?? [];
    const session = sessions.find((one) => one.id === id && one.key === key);
    if (place === "checkout/sessions" && id && !session) {
      return { status: 404, error: { type: "invalid_request_error", code: "resource_missing" } };
    }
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
    if (place === "refunds" && isDisputed) {
      const message = "This charge has been charged back.";
      return { error: { type: "invalid_request_error", code: "charge_disputed", message } };
    }
    if (place === "refunds") {
      return giveBack(form.get("payment_intent") ?? "", Number(form.get("amount")), {
        halvery: form.get("metadata[halvery]"),
      });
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
      key,
      id: `cs_test_${sessions.length + 1}`,
      url: `https://checkout.stripe.test/${sessions.length + 1}`,
      status: "open",
      payment_status: "unpaid",
      payment_intent: null,
      amount,
      amount_total: amount,
      currency: form.get("line_items[0][price_data][currency]"),
      metadata: Object.fromEntries(metadata),
      success_url: form.get("success_url"),
    };
    sessions.push(made);
    return made;
  }

  function giveBack(payment_intent: string, amount: number, metadata: object): Refund {
    const id = `re_${refunds.length + 1}`;
    const refund = { id, payment_intent, amount, currency: "usd", metadata, created: seconds() };
    refunds.push({ ...refund, status: "succeeded" });
    tell("charge.refunded", { object: "charge", payment_intent });
    return { ...refund, status: "succeeded" };
  }
  const seconds = () => Math.floor(now() / 1000);
  const tell = (type: string, object: object) =>
    events.push({
      id: `evt_${events.length + 1}`,
      type,
      created: seconds(),
      data: { object },
    });

  const server = createServer(async (request, response) => {
    const { pathname, search } = new URL(request.url ?? "", "http://stripe");
    const { method = "" } = request;
    const body = await textOf(request);
    const { authorization: key = "", "idempotency-key": asked } = request.headers;
    const name = method === "POST" && asked ? `${key} ${asked}` : undefined;
    const form = new URLSearchParams(body || search);
    const reply = (name && answers.get(name)) || answer(method, pathname, form, key);
    if (name) answers.set(name, reply);
    if (lost && pathname.includes(lost) && method === "POST") return void request.socket.destroy();
    const status = "error" in reply ? 400 : 200;
    response.writeHead("status" in reply && status > 200 ? (reply.status as number) : status, {
      "content-type": "application/json",
    });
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
    refund(amount) {
      giveBack(sessions.findLast((one) => one.payment_intent)?.payment_intent ?? "", amount, {});
    },
    bounceRefund() {
      const refund = Object.assign(refunds.at(-1) ?? {}, { status: "failed" });
      tell("charge.refund.updated", { ...refund, object: "refund" });
    },
    dispute() {
      isDisputed = true;
      const paid = sessions.findLast(({ payment_intent }) => payment_intent);
      const { payment_intent, amount, currency } = paid ?? {};
      const evidence_details = { due_by: seconds() + 7 * 86_400 };
      const dispute = { id: "dp_1", payment_intent, amount, currency, evidence_details };
      tell("charge.dispute.created", { ...dispute, object: "dispute" });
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
