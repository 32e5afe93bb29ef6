/** The account's Stripe connection. The key is encrypted, and never shown again. */
import type { StripeConnectStatus } from "../../../domain/api/billing/settings.ts";
import { privateToken } from "../../core/guests/private-links.ts";
import { publicAddress } from "../../core/http/public-address.ts";
import { schedule } from "../../core/jobs/jobs.ts";
import { createStripeClient, type StripeClient } from "../../core/providers/stripe.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { writeWhenFree } from "../../core/store/wait-until-free.ts";

export interface StripeAccount {
  id: string;
  name: string | null;
  email: string | null;
  charges_enabled: 0 | 1;
  livemode: 0 | 1;
  secret_key: Uint8Array;
  webhook: string | null;
  webhook_secret: Uint8Array | null;
  /** The time of the last event that was fetched, in seconds. */
  heard_until: number;
  /** Why the key no longer works, until the user connects Stripe again. */
  problem: string | null;
}

/** The time between checks while a customer may be paying, or Stripe hasn't confirmed a refund yet. */
export const CHECK_SOON_MS = 30_000;

export const checkStripeSoon = (tx: Tx): void =>
  schedule(tx, { kind: "billing.cards", key: "", dueAt: CHECK_SOON_MS });

/** Call this after changing what is owed, because an open payment page may then show the wrong amount. */
export function checkOpenPageNow(tx: Tx, on: { invoice_id: string } | { quote_id: string }): void {
  const [[column, id]] = Object.entries(on) as [[string, string]];
  const isOpen = tx.get(`SELECT 1 FROM card_checkouts WHERE state = 'open' AND ${column} = ?`, id);
  if (isOpen) schedule(tx, { kind: "billing.cards", key: "", dueAt: tx.now });
}

export const stripeOf = (db: Db): StripeAccount | undefined =>
  db.get("SELECT * FROM stripe_accounts");

export const canTakeCards = (db: Db): boolean => stripeOf(db)?.charges_enabled === 1;

/** Refuses if Stripe isn't connected. */
export function stripeClient({ secrets, env }: Service, account: Account): StripeClient {
  const stripe = stripeOf(account);
  if (!stripe) {
    throw refuse("STRIPE_NOT_CONNECTED", "Connect Stripe under Settings → Invoicing first.");
  }
  try {
    return createStripeClient(env, secrets.open(stripe.secret_key, account.id));
  } catch {
    throw refuse("KEY_LOST", "The saved key can't be read any more. Connect Stripe again.");
  }
}

const DAY_SECONDS = 24 * 3_600;
/** Stripe deletes its events after 30 days. */
const EVENTS_KEPT_SECONDS = 29 * DAY_SECONDS;

/** Returns the owner of the Stripe account that the key is for. */
export async function ownerOf({ env }: Service, key: string): Promise<string> {
  if (!/^(sk|rk)_(test|live)_\w+$/.test(key)) {
    throw refuse("INVALID_BODY", "This is no secret key. Those begin with “sk_” or “rk_”.");
  }
  const { name, email } = await createStripeClient(env, key).whoAmI();
  return [name, email].filter(Boolean).join(", ") || "a Stripe account without a name";
}

/** Returns why the key no longer works, null if it does, or undefined if Stripe can't be reached. */
export async function connectionProblem(
  service: Service,
  account: Account,
): Promise<string | null | undefined> {
  try {
    await stripeClient(service, account).whoAmI();
    return null;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return error.code === "STRIPE_FAILED" ? undefined : error.message;
  }
}

export async function saveConnection(
  service: Service,
  account: Account,
  key: string,
): Promise<void> {
  const cards = createStripeClient(service.env, key);
  const { name, email, charges_enabled, livemode } = await cards.whoAmI();
  await deleteWebhook(service, account);
  const { secrets } = service;
  const webhook = await createWebhook(service, account, cards);
  await writeWhenFree(account, (tx) => {
    // Reads old events again, because payments may have been refunded while Stripe was disconnected. If nothing was paid,
    // one day is enough, in case the clocks differ.
    const hasPaid = tx.get("SELECT 1 FROM card_checkouts WHERE state = 'paid'");
    const since = hasPaid ? EVENTS_KEPT_SECONDS : DAY_SECONDS;
    tx.run("DELETE FROM stripe_accounts");
    insert(tx, "stripe_accounts", {
      name,
      email,
      charges_enabled: Number(charges_enabled),
      livemode: Number(livemode),
      secret_key: secrets.seal(key, account.id),
      webhook: webhook?.id ?? null,
      webhook_secret: webhook && secrets.seal(webhook.secret, account.id),
      heard_until: Math.floor(Date.parse(tx.now) / 1000) - since,
    });
    checkStripeSoon(tx);
  });
}

/** A key with few rights may not allow a webhook. The service also polls for events. */
async function createWebhook(service: Service, { id }: Account, cards: StripeClient) {
  const address = publicAddress(service);
  if (!address) return null;
  const url = `${address}/stripe/events/${privateToken(service, "card events", id, id)}`;
  return cards.addWebhook(url).catch(() => null);
}

async function deleteWebhook(service: Service, account: Account): Promise<void> {
  const webhook = stripeOf(account)?.webhook;
  // Errors don't matter, because later events are ignored.
  if (webhook)
    await stripeClient(service, account)
      .removeWebhook(webhook)
      .catch(() => {});
}

export async function deleteConnection(service: Service, account: Account): Promise<void> {
  if (!stripeOf(account)) return;
  await deleteWebhook(service, account).catch(() => {});
  await writeWhenFree(account, (tx) => tx.run("DELETE FROM stripe_accounts"));
}

/** Asks Stripe again, because the user may have completed the account's details there. */
export async function connectStatus(
  service: Service,
  account: Account,
): Promise<StripeConnectStatus> {
  const stripe = stripeOf(account);
  const current =
    stripe &&
    (await stripeClient(service, account)
      .whoAmI()
      .catch(() => undefined));
  if (stripe && current) {
    const { name, email, charges_enabled } = current;
    account.write((tx) =>
      update(tx, "stripe_accounts", stripe.id, {
        name,
        email,
        charges_enabled: Number(charges_enabled),
      }),
    );
  }
  const { name = null, email = null, charges_enabled, livemode } = stripeOf(account) ?? {};
  return {
    connected: stripe !== undefined,
    business_name: name,
    email,
    charges_enabled: charges_enabled === 1,
    livemode: livemode === 1,
  };
}
