/** How the service learns what happened at Stripe: it is told where it has a public address, and asks everywhere. */

import type { Hono } from "hono";
import { DAY_MS, HOUR_MS } from "../../../domain/durations.ts";
import { openPrivateToken } from "../../ground/guests/private-links.ts";
import { readJson, SHORT } from "../../ground/http/read.ts";
import { type JobHandler, schedule } from "../../ground/jobs/jobs.ts";
import { type CardEvent, signedEvent } from "../../ground/providers/stripe.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, update } from "../../ground/store/account.ts";
import { endOutdated, lookAt, lookAtAll, openCheckouts } from "./checkouts.ts";
import { openCards, SOON, stripeOf, whyShut } from "./connection.ts";
import { noteDispute } from "./disputes.ts";
import type { Paid } from "./payable.ts";
import { recallPage } from "./recalled.ts";
import type { CheckoutRow } from "./received.ts";
import { followRefunds } from "./refunded.ts";
import { carryOut } from "./refunds.ts";

/** Events may arrive a little later than they say. */
const OVERLAP = 300;

export function serveCardEvents(app: Hono, service: Service): void {
  app.post("/stripe/events/:token", async (c) => {
    const account = openPrivateToken(service, "card events", c.req.param("token"))?.account;
    const secret = account && stripeOf(account)?.webhook_secret;
    if (!secret) throw refuse("NOT_FOUND", "Nobody listens here.");
    const body = (await readJson(c, SHORT.limit)).toString();
    const event = await signedEvent(
      body,
      c.req.header("stripe-signature") ?? "",
      service.secrets.open(secret, account.id),
      service.now().getTime(),
    );
    await hear(service, account, event);
    return c.json({ ok: true });
  });
}

async function hear(service: Service, account: Account, { intent, dispute, ...event }: CardEvent) {
  const row = pageOf(account, event);
  const time = new Date(event.created * 1_000).toISOString();
  if (row) await lookAt(service, account, row, time);
  if (dispute && intent) account.write((tx) => noteDispute(tx, intent, dispute));
  if (intent) await followRefunds(service, account, intent);
}

/** Who comes back from Stripe has paid just now, or while nobody was here: its events know when. */
export async function lookBack(service: Service, account: Account, on: Paid): Promise<void> {
  await askForEvents(service, account);
  await lookAtAll(service, account, on);
}

function pageOf(account: Account, { session, page }: CardEvent): CheckoutRow | undefined {
  if (!session) return undefined;
  const find = () =>
    account.get<CheckoutRow>("SELECT * FROM card_checkouts WHERE session = ?", session);
  const isRecalled = () => page && account.write((tx) => recallPage(tx, session, page));
  return find() ?? (isRecalled() ? find() : undefined);
}

/** Answers whether Stripe has told all that there is to know. */
export async function askStripe(service: Service, account: Account): Promise<boolean> {
  if (!stripeOf(account)) return true;
  const steps = [
    // They also say when something was paid.
    () => askForEvents(service, account),
    ...openCheckouts(account).map((row) => () => lookAgain(service, account, row)),
    ...asked(account).map(
      ({ id }) =>
        () =>
          carryOut(service, account, id),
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
      // One that Stripe refuses stands in nobody's way. Where it can't be reached, each further one would wait in vain.
      if (error.code === "STRIPE_FAILED") break;
    }
  }
  return isSure;
}

/** Often while a customer may be paying, and else once an hour. */
export const cardsJob: JobHandler = {
  async run({ service, account }) {
    const stripe = stripeOf(account);
    if (!stripe) return;
    const isSure = await askStripe(service, account);
    const problem = isSure ? null : await whyShut(service, account);
    return (tx) => {
      // Another key may have been given meanwhile.
      const sql = "UPDATE stripe_accounts SET problem = ?1 WHERE id = ?2 AND problem IS NOT ?1";
      if (problem !== undefined) tx.run(sql, problem, stripe.id);
      schedule(tx, { kind: "billing.cards", key: "", dueAt: nextLook(account) });
    };
  },
};

const asked = (account: Account) =>
  account.all<{ id: string }>("SELECT id FROM card_refunds WHERE state = 'asked'");

async function lookAgain(service: Service, account: Account, row: CheckoutRow): Promise<void> {
  const on = (row.invoice_id ? { invoice_id: row.invoice_id } : { quote_id: row.quote_id }) as Paid;
  await endOutdated(service, account, on);
  await lookAt(service, account, row);
}

/** Pages that couldn't be ended: Stripe wasn't reached, or was being asked when their document changed. */
const OUTDATED = `SELECT 1 FROM card_checkouts c
  LEFT JOIN invoices i ON i.id = c.invoice_id LEFT JOIN quotes q ON q.id = c.quote_id
  WHERE c.state = 'open' AND c.deleted_at IS NULL
    AND (i.balance_minor <> c.amount_minor OR q.status <> 'open')`;

function nextLook(account: Account): number {
  const since = Math.max(...openCheckouts(account).map((row) => Date.parse(row.created_at)));
  const age = account.now().getTime() - since;
  // After a day a page is over by itself.
  const isUrgent = asked(account).length > 0 || (age < DAY_MS && account.get(OUTDATED));
  const wait = isUrgent ? SOON : age / 10;
  return Math.min(HOUR_MS, Math.max(SOON, wait));
}

async function askForEvents(service: Service, account: Account): Promise<void> {
  const stripe = stripeOf(account);
  if (!stripe) return;
  const events = await openCards(service, account).eventsSince(stripe.heard_until - OVERLAP);
  const intents = new Set(events.flatMap(({ intent }) => intent ?? []));
  for (const event of events) {
    // Of several refunds of one payment, all are asked for at once.
    if (event.session || event.dispute) await hear(service, account, event);
  }
  for (const intent of intents) await followRefunds(service, account, intent);
  const last = events.at(-1)?.created;
  if (last) account.write((tx) => update(tx, "stripe_accounts", stripe.id, { heard_until: last }));
}
