/** Takes card payments through the user's own Stripe account. `STRIPE_API_URL` sets another address. */
import type Stripe from "stripe";
import { refuse } from "../refusal.ts";

/** The API version of all replies, whatever the account's own setting is. */
const VERSION = "2023-08-16";
const TIMEOUT_MS = 10_000;

export interface CardAccount {
  name: string | null;
  email: string | null;
  /** True if Stripe has all details of the business that it needs for card payments. */
  charges_enabled: boolean;
  livemode: boolean;
}

export interface CheckoutRequest {
  /** Another request with the same id returns the same page. */
  id: string;
  account: string;
  /**
   * What is paid. Stripe returns it with the payment, so that a payment can be assigned even if its row here is lost.
   */
  about: PaidFor;
  title: string;
  /** In Stripe's smallest unit of the currency. */
  amount: number;
  currency: string;
  /**
   * The page to which the customer returns: with `?paid=` and the session after paying, and with `?back` after
   * cancelling.
   */
  returnTo: string;
}

export interface PaidFor {
  invoice_id?: string | null;
  quote_id?: string | null;
  accepted_by_name?: string | null;
}

export interface PaidPage extends PaidFor {
  /** The id with which the page was requested. */
  id: string;
  amount: number;
  currency: string;
}

export interface Checkout {
  session: string;
  url: string | null;
  state: "open" | "paid" | "over";
  intent: string | null;
}

export interface CardRefund {
  id: string;
  intent: string;
  amount: number;
  currency: string;
  /** False if the refund has failed. */
  isGood: boolean;
  /** The id of our refund. Null if the refund was made at Stripe. */
  ours: string | null;
  /** In seconds. */
  created: number;
}

export interface Dispute {
  id: string;
  amount: number;
  currency: string;
  /** The shop can respond until this time, in seconds. */
  answerBy: number | null;
}

export interface CardEvent {
  created: number;
  session?: string;
  /** Set if Halvery has opened the payment page. */
  page?: PaidPage;
  intent?: string;
  dispute?: Dispute;
}

const EVENTS = [
  "checkout.session.completed",
  "checkout.session.async_payment_succeeded",
  "charge.refunded",
  // Also sent days later, if the customer's bank returns the refund.
  "charge.refund.updated",
  "charge.dispute.created",
] as const;

/** Loads the library when it is needed, because it is large and few accounts take cards. */
async function open(env: Record<string, string | undefined>, key: string): Promise<Stripe> {
  const { default: Client } = await import("stripe");
  const { protocol, hostname, port } = new URL(env.STRIPE_API_URL ?? "https://api.stripe.com");
  return new Client(key, {
    apiVersion: VERSION as never,
    protocol: protocol === "http:" ? "http" : "https",
    host: hostname,
    port: port || (protocol === "http:" ? 80 : 443),
    timeout: TIMEOUT_MS,
    maxNetworkRetries: 1,
    telemetry: false,
  });
}

export type StripeClient = ReturnType<typeof createStripeClient>;

export function createStripeClient(env: Record<string, string | undefined>, key: string) {
  const ask = async <T>(question: (stripe: Stripe) => Promise<T>): Promise<T> => {
    try {
      return await question(await open(env, key));
    } catch (error) {
      throw refusalFor(error);
    }
  };
  return {
    whoAmI: (): Promise<CardAccount> =>
      ask(async (stripe) => {
        // Don't retry, because the user is waiting.
        const account = await stripe.accounts.retrieveCurrent({}, { maxNetworkRetries: 0 });
        const name = account.business_profile?.name || account.settings?.dashboard?.display_name;
        return {
          name: name || null,
          email: account.email ?? null,
          charges_enabled: account.charges_enabled ?? false,
          livemode: /^.._live_/.test(key),
        };
      }),

    openCheckout: ({ id, account, about, title, amount, currency, returnTo }: CheckoutRequest) =>
      ask(async (stripe) => {
        const price_data = {
          currency: currency.toLowerCase(),
          unit_amount: amount,
          product_data: { name: title },
        };
        const named = Object.entries(about).filter(([, value]) => value);
        const metadata = { halvery: id, account, ...Object.fromEntries(named) };
        const wish: object = {
          mode: "payment",
          // With other methods, the money comes days later or never.
          payment_method_types: ["card"],
          line_items: [{ quantity: 1, price_data }],
          client_reference_id: id,
          metadata,
          payment_intent_data: { metadata },
          success_url: `${returnTo}?paid={CHECKOUT_SESSION_ID}`,
          cancel_url: `${returnTo}?back`,
        };
        const options = { idempotencyKey: `checkout-${id}` };
        return checkoutOf(
          await stripe.checkout.sessions.create(
            wish as Stripe.Checkout.SessionCreateParams,
            options,
          ),
        );
      }),

    checkout: (session: string) => ask((stripe) => findCheckout(stripe, session)),

    /** Closes a payment page. It may have been paid in the last moment, so look at the returned state. */
    endCheckout: (session: string) =>
      ask(async (stripe) => {
        await stripe.checkout.sessions.expire(session).catch((error) => {
          if (![400, 404].includes(error.statusCode)) throw error;
        });
        return findCheckout(stripe, session);
      }),

    refund: (id: string, intent: string, amount: number) =>
      ask(async (stripe) => {
        const body = { payment_intent: intent, amount, metadata: { halvery: id } };
        return refundOf(await stripe.refunds.create(body, { idempotencyKey: `refund-${id}` }));
      }),

    refundsOf: (intent: string) =>
      ask(async (stripe) => {
        const refunds: CardRefund[] = [];
        for await (const refund of stripe.refunds.list({ payment_intent: intent, limit: 100 })) {
          refunds.push(refundOf(refund));
        }
        return refunds;
      }),

    /** Returns events since a time in seconds, the oldest first. */
    eventsSince: (since: number) =>
      ask(async (stripe) => {
        const events: CardEvent[] = [];
        const wanted = { types: [...EVENTS], created: { gte: since }, limit: 100 };
        for await (const event of stripe.events.list(wanted)) events.push(eventOf(event));
        return events.reverse();
      }),

    /** Returns the webhook's id, and the secret with which its messages are signed. */
    addWebhook: (url: string) =>
      ask(async (stripe) => {
        const { id, secret } = await stripe.webhookEndpoints.create({
          url,
          enabled_events: [...EVENTS],
          api_version: VERSION as never,
        });
        return { id, secret: secret ?? "" };
      }),

    removeWebhook: (webhook: string) => ask((stripe) => stripe.webhookEndpoints.del(webhook)),
  };
}

/**
 * Returns a payment page. If this Stripe account doesn't know it, another account has opened it, and it counts as
 * closed.
 */
async function findCheckout(stripe: Stripe, session: string): Promise<Checkout> {
  try {
    return checkoutOf(await stripe.checkout.sessions.retrieve(session));
  } catch (error) {
    if ((error as Partial<Stripe.errors.StripeError>).statusCode !== 404) throw error;
    return { session, url: null, state: "over", intent: null };
  }
}

export async function signedEvent(
  body: string,
  signature: string,
  secret: string,
  now: number,
): Promise<CardEvent> {
  const { default: Client } = await import("stripe");
  try {
    const TOLERANCE_SECONDS = 300;
    const webhooks = new Client("none").webhooks;
    return eventOf(
      webhooks.constructEvent(body, signature, secret, TOLERANCE_SECONDS, undefined, now),
    );
  } catch {
    throw refuse("FORBIDDEN", "This was not signed by Stripe.");
  }
}

function eventOf({ created, data }: Stripe.Event): CardEvent {
  const object = data.object as { object?: string; payment_intent?: unknown };
  if (object.object !== "checkout.session") {
    const intent = idOf(object.payment_intent) ?? undefined;
    const isDispute = object.object === "dispute";
    return { created, intent, ...(isDispute && { dispute: disputeOf(object as Stripe.Dispute) }) };
  }
  const session = object as Stripe.Checkout.Session;
  const { halvery: id, invoice_id, quote_id, accepted_by_name } = session.metadata ?? {};
  const [amount, currency] = [session.amount_total ?? 0, session.currency?.toUpperCase() ?? ""];
  const page = id ? { id, invoice_id, quote_id, accepted_by_name, amount, currency } : undefined;
  return { created, session: session.id, page };
}

const disputeOf = ({ id, amount, currency, evidence_details }: Stripe.Dispute): Dispute => ({
  id,
  amount,
  currency: currency.toUpperCase(),
  answerBy: evidence_details?.due_by ?? null,
});

const checkoutOf = (session: Stripe.Checkout.Session): Checkout => ({
  session: session.id,
  url: session.url,
  // "complete" doesn't mean that the money has arrived.
  state: session.payment_status === "paid" ? "paid" : session.status === "open" ? "open" : "over",
  intent: idOf(session.payment_intent),
});

const refundOf = (refund: Stripe.Refund): CardRefund => ({
  id: refund.id,
  intent: idOf(refund.payment_intent) ?? "",
  amount: refund.amount,
  currency: refund.currency.toUpperCase(),
  isGood: refund.status !== "failed" && refund.status !== "canceled",
  ours: refund.metadata?.halvery ?? null,
  created: refund.created,
});

const idOf = (named: unknown): string | null =>
  typeof named === "string" ? named : ((named as { id?: string } | null)?.id ?? null);

/** Builds the error. STRIPE_REFUSED means that nothing has happened at Stripe. With STRIPE_FAILED this is unknown. */
function refusalFor(error: unknown): Error {
  const { type, statusCode, message } = error as Partial<Stripe.errors.StripeError>;
  if (!type) return error as Error;
  if (statusCode === 401) {
    return refuse("STRIPE_REFUSED", "Stripe doesn't know this key any more. Connect Stripe again.");
  }
  if (
    statusCode &&
    statusCode >= 400 &&
    statusCode < 500 &&
    statusCode !== 409 &&
    statusCode !== 429
  ) {
    return refuse("STRIPE_REFUSED", `Stripe says: ${message}`);
  }
  return refuse("STRIPE_FAILED", "Stripe could not be reached. Try again in a few minutes.");
}

/** For a few currencies, Stripe's smallest unit differs from ours. */
const NO_DECIMALS = "BIF CLP DJF GNF JPY KMF KRW MGA PYG RWF VND VUV XAF XOF XPF".split(" ");
const THREE_DECIMALS = "BHD JOD KWD OMR TND".split(" ");
const decimalsOf = (currency: string) =>
  NO_DECIMALS.includes(currency) ? 0 : THREE_DECIMALS.includes(currency) ? 3 : 2;

/** Returns null if Stripe can't charge exactly this amount. */
export function toStripeAmount(minor: number, currency: string, digits: number): number | null {
  const places = decimalsOf(currency);
  const amount = BigInt(minor) * 10n ** BigInt(places);
  const unit = 10n ** BigInt(digits);
  // With three decimals, Stripe requires a zero at the end.
  const isExact = amount % unit === 0n && (places !== 3 || (amount / unit) % 10n === 0n);
  return isExact ? Number(amount / unit) : null;
}

export function fromStripeAmount(amount: number, currency: string, digits: number): number {
  const places = decimalsOf(currency);
  return Number((BigInt(amount) * 10n ** BigInt(digits)) / 10n ** BigInt(places));
}
