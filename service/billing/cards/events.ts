/** Learns what happened at Stripe: by webhook if the service has a public address, and always by polling. */

import type { Hono } from "hono";
import { DAY_MS, HOUR_MS } from "../../../domain/durations.ts";
import { openPrivateToken } from "../../core/guests/private-links.ts";
import { readJson, SMALL_BODY } from "../../core/http/read.ts";
import { type JobHandler, schedule } from "../../core/jobs/jobs.ts";
import { type CardEvent, signedEvent } from "../../core/providers/stripe.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, update } from "../../core/store/account.ts";
import type { CheckoutRow } from "./checkout-results.ts";
import { checkPage, checkPagesOf, endOutdatedPages, openCheckouts } from "./checkouts.ts";
import { CHECK_SOON_MS, connectionProblem, stripeClient, stripeOf } from "./connection.ts";
import { handleDispute } from "./disputes.ts";
import type { PayableDocument } from "./payable.ts";
import { syncRefunds } from "./refund-results.ts";
import { sendRefund } from "./refunds.ts";
import { restoreCheckout } from "./restored-payments.ts";

/** Events may arrive a little later than their own time says. */
const OVERLAP_SECONDS = 300;

export function serveCardEvents(app: Hono, service: Service): void {
  app.post("/stripe/events/:token", async (c) => {
    const account = openPrivateToken(service, "card events", c.req.param("token"))?.account;
    const secret = account && stripeOf(account)?.webhook_secret;
    if (!secret) throw refuse("NOT_FOUND", "Nobody listens here.");
    const body = (await readJson(c, SMALL_BODY.limit)).toString();
    const event = await signedEvent(
      body,
      c.req.header("stripe-signature") ?? "",
      service.secrets.open(secret, account.id),
      service.now().getTime(),
    );
    await handleEvent(service, account, event);
    return c.json({ ok: true });
  });
}

async function handleEvent(
  service: Service,
  account: Account,
  { intent, dispute, ...event }: CardEvent,
) {
  const row = checkoutOf(account, event);
  const time = new Date(event.created * 1_000).toISOString();
  if (row) await checkPage(service, account, row, time);
  if (dispute && intent) account.write((tx) => handleDispute(tx, intent, dispute));
  if (intent) await syncRefunds(service, account, intent);
}

/** Checks the payment of a customer who returns from Stripe. Stripe's events also say when the payment was made. */
export async function checkReturn(
  service: Service,
  account: Account,
  on: PayableDocument,
): Promise<void> {
  await fetchEvents(service, account);
  await checkPagesOf(service, account, on);
}

function checkoutOf(account: Account, { session, page }: CardEvent): CheckoutRow | undefined {
  if (!session) return undefined;
  const find = () =>
    account.get<CheckoutRow>("SELECT * FROM card_checkouts WHERE session = ?", session);
  const isRestored = () => page && account.write((tx) => restoreCheckout(tx, session, page));
  return find() ?? (isRestored() ? find() : undefined);
}

/** Fetches all news from Stripe. Returns false if a part is missing. */
export async function syncStripe(service: Service, account: Account): Promise<boolean> {
  if (!stripeOf(account)) return true;
  const steps = [
    // Events come first, because they also say when something was paid.
    () => fetchEvents(service, account),
    ...openCheckouts(account).map((row) => () => recheckPage(service, account, row)),
    ...pendingRefunds(account).map(
      ({ id }) =>
        () =>
          sendRefund(service, account, id),
    ),
  ];
  let isSure = true;
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      console.error("[billing] Stripe:", error.message);
      isSure = false;
      // If Stripe refuses one request, the others still run. If it can't be reached, they would fail, too.
      if (error.code === "STRIPE_FAILED") break;
    }
  }
  return isSure;
}

/** Runs often while a customer may be paying, and otherwise once an hour. */
export const cardsJob: JobHandler = {
  async run({ service, account }) {
    const stripe = stripeOf(account);
    if (!stripe) return;
    const isSure = await syncStripe(service, account);
    const problem = isSure ? null : await connectionProblem(service, account);
    return (tx) => {
      // The user may have entered another key meanwhile.
      const sql = "UPDATE stripe_accounts SET problem = ?1 WHERE id = ?2 AND problem IS NOT ?1";
      if (problem !== undefined) tx.run(sql, problem, stripe.id);
      schedule(tx, { kind: "billing.cards", key: "", dueAt: nextCheckMs(account) });
    };
  },
};

const pendingRefunds = (account: Account) =>
  account.all<{ id: string }>("SELECT id FROM card_refunds WHERE state = 'asked'");

async function recheckPage(service: Service, account: Account, row: CheckoutRow): Promise<void> {
  const on = (
    row.invoice_id ? { invoice_id: row.invoice_id } : { quote_id: row.quote_id }
  ) as PayableDocument;
  await endOutdatedPages(service, account, on);
  await checkPage(service, account, row);
}

/** Pages that should have ended. Stripe couldn't be reached, or the document changed while Stripe was asked. */
const SELECT_OUTDATED = `SELECT 1 FROM card_checkouts c
  LEFT JOIN invoices i ON i.id = c.invoice_id LEFT JOIN quotes q ON q.id = c.quote_id
  WHERE c.state = 'open' AND c.deleted_at IS NULL
    AND (i.balance_minor <> c.amount_minor OR q.status <> 'open')`;

function nextCheckMs(account: Account): number {
  const since = Math.max(...openCheckouts(account).map((row) => Date.parse(row.created_at)));
  const age = account.now().getTime() - since;
  // Stripe ends a page after a day.
  const isUrgent =
    pendingRefunds(account).length > 0 || (age < DAY_MS && account.get(SELECT_OUTDATED));
  const wait = isUrgent ? CHECK_SOON_MS : age / 10;
  return Math.min(HOUR_MS, Math.max(CHECK_SOON_MS, wait));
}

async function fetchEvents(service: Service, account: Account): Promise<void> {
  const stripe = stripeOf(account);
  if (!stripe) return;
  const events = await stripeClient(service, account).eventsSince(
    stripe.heard_until - OVERLAP_SECONDS,
  );
  const intents = new Set(events.flatMap(({ intent }) => intent ?? []));
  for (const event of events) {
    // Refunds are fetched below, once for each payment.
    if (event.session || event.dispute) await handleEvent(service, account, event);
  }
  for (const intent of intents) await syncRefunds(service, account, intent);
  const last = events.at(-1)?.created;
  if (last) account.write((tx) => update(tx, "stripe_accounts", stripe.id, { heard_until: last }));
}
