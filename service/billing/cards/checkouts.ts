/**
 * Payment pages at Stripe. A document has one open page at a time, which can be paid once, however many windows lead
 * there. Only Stripe itself is asked what was paid, so it doesn't matter who reports a payment, or how often.
 */
import { currencyDigits } from "../../../domain/money.ts";
import type { AccountCleanup } from "../../core/area.ts";
import { type Checkout, toStripeAmount } from "../../core/providers/stripe.ts";
import { Refusal, refuse } from "../../core/refusal.ts";
import type { Service } from "../../core/service.ts";
import { type Account, insert, type Tx, update } from "../../core/store/account.ts";
import type { Db } from "../../core/store/sqlite.ts";
import { type CheckoutRow, storeCheckout } from "./checkout-results.ts";
import {
  checkStripeSoon,
  deleteConnection,
  saveConnection,
  stripeClient,
  stripeOf,
} from "./connection.ts";
import { amountDue, type PayableDocument, payableByCard, titleOf } from "./payable.ts";

/** Returns the address where the customer pays. */
export async function openPaymentPage(
  service: Service,
  account: Account,
  on: PayableDocument,
  returnTo: string,
  accepted_by_name: string | null = null,
): Promise<string> {
  const cards = stripeClient(service, account);
  // The stored page may have ended. Then the next try opens a new one.
  for (let times = 0; times < 3; times++) {
    await endOutdatedPages(service, account, on, accepted_by_name);
    const row = account.write((tx) => findOrCreateCheckout(tx, on, accepted_by_name));
    const existing = row.session ? await cards.checkout(row.session) : null;
    const checkout =
      existing ??
      (await cards.openCheckout({
        id: row.id,
        account: account.id,
        about: { ...on, accepted_by_name: row.accepted_by_name },
        title: titleOf(account, on),
        amount: toStripeAmount(row.amount_minor, row.currency, currencyDigits(row.currency)) ?? 0,
        currency: row.currency,
        returnTo,
      }));
    const isKept = account.write((tx) => storeCheckout(tx, row.id, checkout));
    if (checkout.state === "paid") return returnTo;
    // The page was ended here meanwhile, because the amount due has changed.
    if (!isKept) await cards.endCheckout(checkout.session);
    else if (checkout.state === "open" && checkout.url) return checkout.url;
  }
  throw refuse("STRIPE_FAILED", "Stripe opened no payment page. Try again in a few minutes.");
}

const SELECT_OPEN = "SELECT * FROM card_checkouts WHERE state = 'open' AND deleted_at IS NULL";

export const openCheckouts = (db: Db): CheckoutRow[] => db.all(SELECT_OPEN);

const openCheckoutsOf = (db: Db, on: PayableDocument): CheckoutRow[] => {
  const [[column, id]] = Object.entries(on) as [[string, string]];
  return db.all(`${SELECT_OPEN} AND ${column} = ?`, id);
};

/** If several people press at the same time, all get the same row, and so the same page. */
function findOrCreateCheckout(
  tx: Tx,
  on: PayableDocument,
  accepted_by_name: string | null,
): CheckoutRow {
  const amount_minor = payableByCard(tx, on);
  if (!amount_minor) throw refuse("CONFLICT", "Nothing can be paid by card here at the moment.");
  const [existing] = openCheckoutsOf(tx, on);
  const [, { currency }] = amountDue(tx, on);
  const isSame =
    existing?.amount_minor === amount_minor && existing.accepted_by_name === accepted_by_name;
  if (existing && !isSame) {
    throw refuse("CONFLICT", "Somebody else is paying just now. Try again in a minute.");
  }
  const id =
    existing?.id ??
    insert(tx, "card_checkouts", { ...on, amount_minor, currency, accepted_by_name });
  checkStripeSoon(tx);
  return tx.get<CheckoutRow>("SELECT * FROM card_checkouts WHERE id = ?", id) as CheckoutRow;
}

/** Ends pages with an amount that is no longer due, and those on which somebody else would accept the quote. */
export async function endOutdatedPages(
  service: Service,
  account: Account,
  on: PayableDocument,
  name?: string | null,
): Promise<void> {
  for (const row of openCheckoutsOf(account, on)) {
    const isTheirs = name === undefined || name === row.accepted_by_name;
    if (isTheirs && row.amount_minor === payableByCard(account, on)) continue;
    await endPage(service, account, row);
  }
}

/** Ends the document's pages. Payments until now still count. */
export async function endPages(
  service: Service,
  account: Account,
  on: PayableDocument,
): Promise<void> {
  for (const row of openCheckoutsOf(account, on)) await endPage(service, account, row);
}

async function endPage(service: Service, account: Account, { id, session }: CheckoutRow) {
  const ended = session && (await stripeClient(service, account).endCheckout(session));
  account.write((tx) => storeCheckout(tx, id, ended || ENDED));
}

/**
 * Stripe sends customers back with this session only after they have paid. Until the payment is confirmed, nobody is
 * asked to pay again.
 */
export function notePaidReturn(tx: Tx, on: PayableDocument, paid: string): void {
  const row = openCheckoutsOf(tx, on).find(({ session }) => session === paid);
  if (row) update(tx, "card_checkouts", row.id, { back_at: tx.now });
}

export const isBeingChecked = (db: Db, on: PayableDocument): boolean =>
  openCheckoutsOf(db, on).some(({ back_at }) => back_at !== null);

const ENDED: Checkout = { session: "", url: null, state: "over", intent: null };

/** Checks whether a page was paid. `time` is the time of payment, if known. */
export async function checkPage(
  service: Service,
  account: Account,
  row: CheckoutRow,
  time?: string,
): Promise<void> {
  if (!row.session) return;
  const checkout = await stripeClient(service, account).checkout(row.session);
  account.write((tx) => storeCheckout(tx, row.id, checkout, time));
}

/** Ends the open pages first, because later payments there would go unnoticed. Refuses if Stripe can't be reached. */
export async function disconnectStripe(service: Service, account: Account): Promise<void> {
  if (!stripeOf(account)) return;
  for (const { id } of await endAllPages(service, account)) {
    account.write((tx) => storeCheckout(tx, id, ENDED));
  }
  await deleteConnection(service, account);
}

/** Also ends the pages of the former key. If it belongs to another Stripe account, payments there would go unnoticed. */
export async function connectStripe(
  service: Service,
  account: Account,
  key: string,
): Promise<void> {
  if (stripeOf(account)) await endAllPages(service, account);
  await saveConnection(service, account, key);
}

/** Ends the payment pages when an account is closed, because nobody would record payments any more. */
export const stripeCleanup: AccountCleanup = {
  async run(service, account) {
    const stripe = stripeOf(account);
    if (!stripe) return null;
    const cards = stripeClient(service, account);
    const sessions = openCheckouts(account).flatMap(({ session }) => session ?? []);
    const requests = [
      ...sessions.map((session) => cards.endCheckout(session)),
      ...(stripe.webhook ? [cards.removeWebhook(stripe.webhook)] : []),
    ];
    // If Stripe refuses, there is nothing left to end.
    const ignoreRefusal = (error: unknown) => {
      if (!isRefused(error)) throw error;
    };
    await Promise.all(requests.map((request) => Promise.resolve(request).catch(ignoreRefusal)));
    return null;
  },
  needs: ["stripe_accounts", "card_checkouts"],
  byHand: () => "At Stripe, delete the API key that you made for Halvery.",
};

/** Returns the pages that can't be ended, because Stripe refuses the key. */
async function endAllPages(service: Service, account: Account): Promise<CheckoutRow[]> {
  const notEnded: CheckoutRow[] = [];
  for (const row of openCheckouts(account)) {
    try {
      await endPage(service, account, row);
    } catch (error) {
      if (!isRefused(error)) throw error;
      notEnded.push(row);
    }
  }
  return notEnded;
}

const isRefused = (error: unknown): boolean =>
  error instanceof Refusal && ["STRIPE_REFUSED", "KEY_LOST"].includes(error.code);

export async function checkPagesOf(
  service: Service,
  account: Account,
  on: PayableDocument,
): Promise<void> {
  for (const row of openCheckoutsOf(account, on)) await checkPage(service, account, row);
}
