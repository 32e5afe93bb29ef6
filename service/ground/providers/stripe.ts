/**
 * Card payments through the user's own Stripe account, by the key that they gave. `STRIPE_API_URL` names another address.
 */
import type Stripe from "stripe";
import { refuse } from "../refusal.ts";

/** Replies have the shape of this version, whatever the account is set to. */
const VERSION = "2023-08-16";
const PATIENCE = 10_000;

export interface CardAccount {
  name: string | null;
  email: string | null;
  /** Cards can be charged: what Stripe wanted to know of the business is filled in. */
  charges_enabled: boolean;
  livemode: boolean;
}

export interface CheckoutWish {
  /** Asked again under the same one, Stripe answers the same page. */
  id: string;
  account: string;
  /** What is paid there. Stripe tells it back to who has lost the row. */
  about: PaidFor;
  title: string;
  /** In the smallest unit that Stripe knows of the currency. */
  amount: number;
  currency: string;
  /** The page to which the customer returns: with `?paid=` and the session after paying, with `?back` after giving up. */
  returnTo: string;
}

/** By the names of our columns. */
export interface PaidFor {
  invoice_id?: string | null;
  quote_id?: string | null;
  accepted_by_name?: string | null;
}

export interface PaidPage extends PaidFor {
  /** Under which it was opened. */
  id: string;
  amount: number;
  currency: string;
}

export interface Checkout {
  session: string;
  /** Where the customer pays; null once that is over. */
  url: string | null;
  state: "open" | "paid" | "over";
  intent: string | null;
}

export interface CardRefund {
  id: string;
  intent: string;
  amount: number;
  currency: string;
  /** Stripe gives the money back, or has done so. */
  isGood: boolean;
  /** The refund that we asked for; null for one made at Stripe. */
  ours: string | null;
  /** In seconds. */
  created: number;
}

/** A customer's bank wants a payment back. */
export interface Dispute {
  id: string;
  amount: number;
  currency: string;
  /** Until when the shop can answer, in seconds. */
  answerBy: number | null;
}

export interface CardEvent {
  created: number;
  session?: string;
  /** What is known of it, where we opened it. */
  page?: PaidPage;
  /** A payment of which something was given back, or is wanted back. */
  intent?: string;
  dispute?: Dispute;
}

const EVENTS = [
  "checkout.session.completed",
  "checkout.session.async_payment_succeeded",
  "charge.refunded",
  // Also days later, when the customer's bank sends it back.
  "charge.refund.updated",
  "charge.dispute.created",
] as const;

/** Loaded with the first payment: few accounts take cards, and it is large. */
async function open(env: Record<string, string | undefined>, key: string): Promise<Stripe> {
  const { default: Client } = await import("stripe");
  const { protocol, hostname, port } = new URL(env.STRIPE_API_URL ?? "https://api.stripe.com");
  return new Client(key, {
    apiVersion: VERSION as never,
    protocol: protocol === "http:" ? "http" : "https",
    host: hostname,
    port: port || (protocol === "http:" ? 80 : 443),
    timeout: PATIENCE,
    maxNetworkRetries: 1,
    telemetry: false,
  });
}

export type Cards = ReturnType<typeof cardsOf>;

export function cardsOf(env: Record<string, string | undefined>, key: string) {
  const ask = async <T>(question: (stripe: Stripe) => Promise<T>): Promise<T> => {
    try {
      return await question(await open(env, key));
    } catch (error) {
      throw explained(error);
    }
  };
  return {
    whoAmI: (): Promise<CardAccount> =>
      ask(async (stripe) => {
        // The user waits for it.
        const account = await stripe.accounts.retrieveCurrent({}, { maxNetworkRetries: 0 });
        const name = account.business_profile?.name || account.settings?.dashboard?.display_name;
        return {
          name: name || null,
          email: account.email ?? null,
          charges_enabled: account.charges_enabled ?? false,
          livemode: /^.._live_/.test(key),
        };
      }),

    openCheckout: ({ id, account, about, title, amount, currency, returnTo }: CheckoutWish) =>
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
          // Others bring the money days later, or never.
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

    checkout: (session: string) => ask((stripe) => lookUp(stripe, session)),

    /** Nobody can pay there any more. It may have been paid in the last moment. */
    endCheckout: (session: string) =>
      ask(async (stripe) => {
        await stripe.checkout.sessions.expire(session).catch((error) => {
          // It is over already.
          if (![400, 404].includes(error.statusCode)) throw error;
        });
        return lookUp(stripe, session);
      }),

    refund: (id: string, intent: string, amount: number) =>
      ask(async (stripe) => {
        const body = { payment_intent: intent, amount, metadata: { halvery: id } };
        return refundOf(await stripe.refunds.create(body, { idempotencyKey: `refund-${id}` }));
      }),

    refundsOf: (intent: string) =>
      ask(async (stripe) => {
        const refunds: CardRefund[] = [];
        for await (const one of stripe.refunds.list({ payment_intent: intent, limit: 100 })) {
          refunds.push(refundOf(one));
        }
        return refunds;
      }),

    /** The oldest first, from a time on, in seconds. */
    eventsSince: (since: number) =>
      ask(async (stripe) => {
        const events: CardEvent[] = [];
        const wanted = { types: [...EVENTS], created: { gte: since }, limit: 100 };
        for await (const event of stripe.events.list(wanted)) events.push(eventOf(event));
        return events.reverse();
      }),

    /** Answers its id and what its messages are signed with. */
    listenAt: (url: string) =>
      ask(async (stripe) => {
        const { id, secret } = await stripe.webhookEndpoints.create({
          url,
          enabled_events: [...EVENTS],
          api_version: VERSION as never,
        });
        return { id, secret: secret ?? "" };
      }),

    stopListening: (webhook: string) => ask((stripe) => stripe.webhookEndpoints.del(webhook)),
  };
}

/** A page that this account at Stripe doesn't know was opened by another one: for us it is over. */
async function lookUp(stripe: Stripe, session: string): Promise<Checkout> {
  try {
    return checkoutOf(await stripe.checkout.sessions.retrieve(session));
  } catch (error) {
    if ((error as Partial<Stripe.errors.StripeError>).statusCode !== 404) throw error;
    return { session, url: null, state: "over", intent: null };
  }
}

/** What Stripe has signed; anything else is refused. */
export async function signedEvent(
  body: string,
  signature: string,
  secret: string,
  now: number,
): Promise<CardEvent> {
  const { default: Client } = await import("stripe");
  try {
    const MINUTES = 300;
    const webhooks = new Client("none").webhooks;
    return eventOf(webhooks.constructEvent(body, signature, secret, MINUTES, undefined, now));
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
  // "complete" alone doesn't say that the money has come.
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

/** STRIPE_REFUSED says that nothing has happened there; after STRIPE_FAILED nobody knows. */
function explained(error: unknown): Error {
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

/** Stripe's smallest unit differs from ours for a few currencies. */
const WHOLE = "BIF CLP DJF GNF JPY KMF KRW MGA PYG RWF VND VUV XAF XOF XPF".split(" ");
const THOUSANDTHS = "BHD JOD KWD OMR TND".split(" ");
const placesOf = (currency: string) =>
  WHOLE.includes(currency) ? 0 : THOUSANDTHS.includes(currency) ? 3 : 2;

/** Null where cards can't be charged this amount exactly. */
export function toStripeAmount(minor: number, currency: string, digits: number): number | null {
  const places = placesOf(currency);
  const amount = BigInt(minor) * 10n ** BigInt(places);
  const unit = 10n ** BigInt(digits);
  // Of thousandths the last digit has to be zero.
  const isExact = amount % unit === 0n && (places !== 3 || (amount / unit) % 10n === 0n);
  return isExact ? Number(amount / unit) : null;
}

export function fromStripeAmount(amount: number, currency: string, digits: number): number {
  const places = placesOf(currency);
  return Number((BigInt(amount) * 10n ** BigInt(digits)) / 10n ** BigInt(places));
}
