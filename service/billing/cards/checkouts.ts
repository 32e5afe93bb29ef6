/**
 * Payment pages at Stripe. A document has one open at a time, which can be paid once, however many windows lead there.
 * What was paid is always asked of Stripe itself, so it doesn't matter who says so, or how often.
 */
import { currencyDigits } from "../../../domain/money.ts";
import type { Leave } from "../../ground/area.ts";
import { type Checkout, toStripeAmount } from "../../ground/providers/stripe.ts";
import { Refusal, refuse } from "../../ground/refusal.ts";
import type { Service } from "../../ground/service.ts";
import { type Account, insert, type Tx, update } from "../../ground/store/account.ts";
import type { Db } from "../../ground/store/sqlite.ts";
import { connect, disconnect, lookSoon, openCards, stripeOf } from "./connection.ts";
import { dueOn, type Paid, payableByCard, titleOf } from "./payable.ts";
import { type CheckoutRow, settleCheckout } from "./received.ts";

/** Answers where the customer pays. */
export async function checkoutFor(
  service: Service,
  account: Account,
  on: Paid,
  returnTo: string,
  accepted_by_name: string | null = null,
): Promise<string> {
  const cards = openCards(service, account);
  // The first page may be over, the next one is new.
  for (let times = 0; times < 3; times++) {
    await endOutdated(service, account, on, accepted_by_name);
    const row = account.write((tx) => openRow(tx, on, accepted_by_name));
    const known = row.session ? await cards.checkout(row.session) : null;
    const checkout =
      known ??
      (await cards.openCheckout({
        id: row.id,
        account: account.id,
        about: { ...on, accepted_by_name: row.accepted_by_name },
        title: titleOf(account, on),
        amount: toStripeAmount(row.amount_minor, row.currency, currencyDigits(row.currency)) ?? 0,
        currency: row.currency,
        returnTo,
      }));
    const isKept = account.write((tx) => settleCheckout(tx, row.id, checkout));
    if (checkout.state === "paid") return returnTo;
    // What is due has changed meanwhile.
    if (!isKept) await cards.endCheckout(checkout.session);
    else if (checkout.state === "open" && checkout.url) return checkout.url;
  }
  throw refuse("STRIPE_FAILED", "Stripe opened no payment page. Try again in a few minutes.");
}

const OPEN = "SELECT * FROM card_checkouts WHERE state = 'open' AND deleted_at IS NULL";

export const openCheckouts = (db: Db): CheckoutRow[] => db.all(OPEN);

const openOn = (db: Db, on: Paid): CheckoutRow[] => {
  const [[column, id]] = Object.entries(on) as [[string, string]];
  return db.all(`${OPEN} AND ${column} = ?`, id);
};

/** The same row, and with it the same page, for all who press at once. */
function openRow(tx: Tx, on: Paid, accepted_by_name: string | null): CheckoutRow {
  const amount_minor = payableByCard(tx, on);
  if (!amount_minor) throw refuse("CONFLICT", "Nothing can be paid by card here at the moment.");
  const [known] = openOn(tx, on);
  const [, { currency }] = dueOn(tx, on);
  const isSame =
    known?.amount_minor === amount_minor && known.accepted_by_name === accepted_by_name;
  if (known && !isSame) {
    throw refuse("CONFLICT", "Somebody else is paying just now. Try again in a minute.");
  }
  const id =
    known?.id ?? insert(tx, "card_checkouts", { ...on, amount_minor, currency, accepted_by_name });
  lookSoon(tx);
  return tx.get<CheckoutRow>("SELECT * FROM card_checkouts WHERE id = ?", id) as CheckoutRow;
}

/** Ends pages that ask for more or less than is due now, and those on which somebody else would accept. */
export async function endOutdated(
  service: Service,
  account: Account,
  on: Paid,
  name?: string | null,
): Promise<void> {
  for (const row of openOn(account, on)) {
    const isTheirs = name === undefined || name === row.accepted_by_name;
    if (isTheirs && row.amount_minor === payableByCard(account, on)) continue;
    await end(service, account, row);
  }
}

/** Nobody pays there any more, and what was paid until now counts. */
export async function endPages(service: Service, account: Account, on: Paid): Promise<void> {
  for (const row of openOn(account, on)) await end(service, account, row);
}

async function end(service: Service, account: Account, { id, session }: CheckoutRow) {
  const ended = session && (await openCards(service, account).endCheckout(session));
  account.write((tx) => settleCheckout(tx, id, ended || OVER));
}

/** Stripe leads customers back with this session only after they have paid. Until it can be asked, nobody has to pay again. */
export function noteBack(tx: Tx, on: Paid, paid: string): void {
  const row = openOn(tx, on).find(({ session }) => session === paid);
  if (row) update(tx, "card_checkouts", row.id, { back_at: tx.now });
}

export const isBeingChecked = (db: Db, on: Paid): boolean =>
  openOn(db, on).some(({ back_at }) => back_at !== null);

const OVER: Checkout = { session: "", url: null, state: "over", intent: null };

/** Looks whether the customers who were led to Stripe have paid, where it is known at what time. */
export async function lookAt(
  service: Service,
  account: Account,
  row: CheckoutRow,
  time?: string,
): Promise<void> {
  if (!row.session) return;
  const checkout = await openCards(service, account).checkout(row.session);
  account.write((tx) => settleCheckout(tx, row.id, checkout, time));
}

/** Ends the open pages first, since afterwards nobody would hear of a payment: refuses where Stripe can't be reached. */
export async function leaveStripe(service: Service, account: Account): Promise<void> {
  if (!stripeOf(account)) return;
  for (const { id } of await endAll(service, account)) {
    account.write((tx) => settleCheckout(tx, id, OVER));
  }
  await disconnect(service, account);
}

/** The pages of the key before end as well: if it is of another account at Stripe, nobody would hear of a payment there. */
export async function changeStripe(service: Service, account: Account, key: string): Promise<void> {
  if (stripeOf(account)) await endAll(service, account);
  await connect(service, account, key);
}

/** Nobody writes down any more what was paid there. */
export const leavingStripe: Leave = {
  async run(service, account) {
    const stripe = stripeOf(account);
    if (!stripe) return null;
    const cards = openCards(service, account);
    const sessions = openCheckouts(account).flatMap(({ session }) => session ?? []);
    const all = [
      ...sessions.map((session) => cards.endCheckout(session)),
      ...(stripe.webhook ? [cards.stopListening(stripe.webhook)] : []),
    ];
    // Where Stripe refuses, there is nothing to end.
    const unlessRefused = (error: unknown) => {
      if (!isRefused(error)) throw error;
    };
    await Promise.all(all.map((one) => Promise.resolve(one).catch(unlessRefused)));
    return null;
  },
  needs: ["stripe_accounts", "card_checkouts"],
  byHand: () => "At Stripe, delete the API key that you made for Halvery.",
};

/** Answers those that can't be ended, since Stripe refuses the key. */
async function endAll(service: Service, account: Account): Promise<CheckoutRow[]> {
  const left: CheckoutRow[] = [];
  for (const row of openCheckouts(account)) {
    try {
      await end(service, account, row);
    } catch (error) {
      if (!isRefused(error)) throw error;
      left.push(row);
    }
  }
  return left;
}

const isRefused = (error: unknown): boolean =>
  error instanceof Refusal && ["STRIPE_REFUSED", "KEY_LOST"].includes(error.code);

export async function lookAtAll(service: Service, account: Account, on: Paid): Promise<void> {
  for (const row of openOn(account, on)) await lookAt(service, account, row);
}
